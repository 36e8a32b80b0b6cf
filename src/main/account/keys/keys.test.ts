import { expect, it, vi } from 'vitest';
import type { JsonRecord } from '#shared/values';
import { apiKey, createAccountService, profile, session } from '#test/account-service';

const service = await createAccountService();
const { AccountHttp } = await import('../session/http.ts');
const { createAccountKeys } = await import('./keys.ts');

const row = (fields: JsonRecord = {}) => ({ ...apiKey, ...fields });
const bare = 'a'.repeat(48);

function setUp(key = row()) {
  service.answer({
    'GET /api/token/': { data: { items: [key], total: 1 } },
    'GET /api/token/3': { data: key },
    'POST /api/token/3/key': { data: { key: bare } },
    'POST /api/token/': {},
    'PUT /api/token/': {},
    'GET /api/user/self': { data: profile },
    'GET /api/user/self/groups': {
      data: {
        auto: { desc: '', ratio: 1 },
        pro: { desc: '', ratio: 1 },
        max: { desc: '', ratio: '' },
      },
    },
    'GET /api/token/auto-groups': { data: { groups: ['max', 'auto', 'other'], max_count: 2 } },
  });
  const http = new AccountHttp({ readAuth: () => session, writeAuth() {}, persistent: true });
  const saveKey = vi.fn(async () => {});
  const copy = vi.fn();
  return { keys: createAccountKeys({ http, saveKey, copy, selectedId: () => 3 }), saveKey, copy };
}

it.each([
  [{}, { status: 'enabled', usable: true, expiresAt: null, selected: true }],
  [{ expired_time: 1 }, { status: 'expired', usable: false, expiresAt: 1 }],
  [{ unlimited_quota: false }, { status: 'exhausted', usable: false }],
  [{ status: 2 }, { status: 'disabled', usable: false }],
  [{ status: 7 }, { status: 'unknown', usable: false }],
])('lists a key with %j as %j', async (fields, key) => {
  const { items } = await setUp(row(fields)).keys.list();
  expect(items).toMatchObject([key]);
});

it.each([
  { items: Array(21).fill(row()), total: 21 },
  { items: [row()], total: 0 },
  { items: [row(), row()], total: 2 },
  { items: [row({ user_id: 8 })], total: 1 },
  { items: [row({ id: 0 })], total: 1 },
  null,
])('believes no list that cannot be right: %#', async (data) => {
  const { keys } = setUp();
  service.answer({ 'GET /api/token/': { data } });
  await expect(keys.list()).rejects.toMatchObject({ code: 'invalid_response' });
});

it('uses a key that works, one at a time', async () => {
  const { keys, saveKey, copy } = setUp();
  const using = keys.use(3);
  await expect(keys.use(3)).rejects.toMatchObject({ code: 'operation_in_progress' });
  await using;
  expect(saveKey).toHaveBeenCalledWith(`sk-${bare}`, { userId: 7, tokenId: 3 });
  await keys.copyKey(3);
  expect(copy).toHaveBeenCalledWith(`sk-${bare}`);

  service.asked.length = 0;
  const expired = setUp(row({ expired_time: 1 }));
  await expect(expired.keys.use(3)).rejects.toMatchObject({ code: 'key_unavailable' });
  expect(service.count('POST /api/token/3/key')).toBe(0);
});

it('changes a name or a group without losing the other settings of a key', async () => {
  const { keys } = setUp();
  await keys.rename(3, ` ${'名'.repeat(16)} `);
  await keys.setGroup(3, { group: 'max', autoGroups: ['pro'], crossGroupRetry: true });
  const [renamed, moved] = service.asked.filter(({ what }) => what.startsWith('PUT'));
  const kept = { id: 3, expired_time: -1, model_limits: '', allow_ips: null };
  expect(renamed?.body).toMatchObject({ ...kept, group: 'pro', cross_group_retry: true });
  expect(renamed?.body).not.toHaveProperty('auto_groups');
  expect(moved?.body).toMatchObject({
    ...kept,
    name: 'desk',
    group: 'max',
    auto_groups: [],
    cross_group_retry: false,
  });
  for (const name of ['名'.repeat(17), '  ', 5]) {
    await expect(keys.rename(3, name)).rejects.toMatchObject({ code: 'invalid_key_name' });
  }
  const { allow_ips: _, ...partial } = row();
  service.answer({ 'GET /api/token/3': { data: partial } });
  await expect(keys.rename(3, 'x')).rejects.toMatchObject({ code: 'invalid_response' });
  expect(service.count('PUT /api/token/')).toBe(2);
});

it.each([
  [['max', 'pro'], true],
  [[], true],
  [['max', 'max'], false],
  [['auto'], false],
  [['other'], false],
  [['max', 'pro', 'auto'], false],
  ['max', false],
])('takes %j as the order of groups: %s', async (autoGroups, isValid) => {
  const { keys } = setUp();
  expect(await keys.groups(3)).toMatchObject({ autoGroups: ['max'], maxAutoGroups: 2 });
  const created = keys.create('new', { group: 'auto', autoGroups, crossGroupRetry: true });
  if (!isValid) await expect(created).rejects.toMatchObject({ code: 'invalid_key_group' });
  await created.catch(() => {});
  expect(service.count('POST /api/token/')).toBe(isValid ? 1 : 0);
});
