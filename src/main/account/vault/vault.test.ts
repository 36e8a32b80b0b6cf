/*
 * Checks how the account is kept in the host's secret store: what is written, what is read back,
 * and what happens when the stored text is damaged or the store fails. `setUp` builds a fake host
 * around one `secrets` object, and `open` loads a vault from it. Opening a second vault after
 * `flush` therefore shows what was really stored, not what the first one remembers. The fixtures
 * pass the checks in state.ts, so a case can spoil a single field and be sure of the cause.
 */
import { expect, it, vi } from 'vitest';
import { ACCOUNT_SECRET_REF as SECRET_REF } from '#shared/account';
import { CodedError } from '#shared/errors';
import { createFakeHost } from '#test/fake-host';
import type { CheckoutOrder } from '../contract.ts';
import type { AccountSession } from '../session/session.ts';
import { loadHostAccountVault } from './vault.ts';

/**
 * An access token needs the refresh cookie, a `sid` and a time above 0. The time isn't compared
 * with the clock, so 1 will do.
 */
const session: AccountSession = {
  accessToken: 'token',
  expiresAt: 1,
  sid: 'sid',
  cookie: 'new_api_refresh=r',
  user: { id: 7, username: 'ada', email: '', group: 'pro', quota: 0 },
};
const order = (id: string, more: Partial<CheckoutOrder> = {}): CheckoutOrder => ({
  id,
  userId: 7,
  planId: 1,
  method: 'card',
  expectedGroup: 'pro',
  tradeNo: '',
  url: '',
  form: {},
  tokenName: 'Tessary-1',
  creationAttempted: false,
  state: 'unknown',
  ...more,
});
/**
 * A fingerprint has to be 64 lowercase hex digits.
 */
const selection = { providerId: 'p', tokenId: 3, fingerprint: 'a'.repeat(64) };

function setUp(stored?: unknown) {
  const secrets: Record<string, string> = {};
  if (stored !== undefined) secrets[SECRET_REF] = JSON.stringify(stored);
  let failures = 0;
  const host = createFakeHost({
    'secrets.getForRuntime': ({ secretRef }) => ({ value: secrets[secretRef] ?? null }),
    'secrets.set'({ secretRef, value }) {
      // Throws before the assignment below, so a failed write leaves the former text in place.
      if (failures > 0) {
        failures -= 1;
        throw new Error('the disk is full');
      }
      secrets[secretRef] = value;
      return { ok: true };
    },
  });
  const app = vi.fn();
  return {
    open: () => loadHostAccountVault(host, { app }),
    fail: (times: number) => {
      failures = times;
    },
    stored: () => JSON.parse(secrets[SECRET_REF] ?? 'null'),
    secrets,
    host,
    app,
  };
}

it('keeps session, orders and selections, and stores nothing before there is something', async () => {
  const { open, host } = setUp();
  const vault = await open();
  vault.writeAuth(null);
  await vault.flush();
  expect(vault.isNew).toBe(true);
  // One call leaves room for the read at opening and for no write.
  expect(host.calls).toHaveLength(1);

  vault.writeAuth(session);
  vault.write(order('a'));
  vault.write(order('b'));
  // Writing a known id replaces that order where it stands: "a" changes its state but stays behind
  // the newer "b".
  vault.write(order('a', { state: 'pending' }));
  vault.select(7, selection);
  await vault.flush();
  const again = await open();
  expect(again.isNew).toBe(false);
  expect(again.readAuth()).toEqual(session);
  expect(again.list(7)).toMatchObject([{ id: 'b' }, { id: 'a', state: 'pending' }]);
  expect(again.selection(7)).toEqual(selection);
  expect(again.chosenProviders()).toEqual(['p']);
});

const whole = { version: 1, auth: session, orders: { 7: [order('a')] }, selections: {} };

// Each row replaces one member of `whole`. Among them are a token with the wrong kind of cookie, a
// user id with a leading zero, an order listed under another user, the same order id twice, and a
// fingerprint in capitals.
it.each([
  { version: 2 },
  { auth: { ...session, cookie: 'session=x' } },
  { auth: { ...session, sid: 'a\r\nb' } },
  { orders: { '07': [] } },
  { orders: { 8: [order('a')] } },
  { orders: { 7: [order('a'), order('a')] } },
  { orders: { 7: [order('a', { expectedGroup: 'Default' })] } },
  { selections: { 7: { ...selection, fingerprint: 'A'.repeat(64) } } },
])(
  'takes an account with %j for signed out, and sets it aside at the next sign-in',
  async (damage) => {
    const { open, secrets, stored, app } = setUp({ ...whole, ...damage });
    const damaged = secrets[SECRET_REF];
    const vault = await open();
    expect(vault.readAuth()).toBeNull();
    expect(vault.isNew).toBe(false);
    expect(app).toHaveBeenCalledOnce();
    // Nothing has changed yet, so this flush must leave the damaged text as it was.
    await vault.flush();
    expect(secrets[SECRET_REF]).toBe(damaged);

    vault.writeAuth(session);
    await vault.flush();
    // The new account starts without the old orders; the damaged text moves to a key of its own,
    // unaltered.
    expect(stored()).toMatchObject({ auth: session, orders: {} });
    expect(secrets[`${SECRET_REF}-unreadable`]).toBe(damaged);
  },
);

it('says that a change is not stored, and stores it as soon as that is possible', async () => {
  const { open, fail, stored } = setUp(whole);
  const vault = await open();
  fail(2);
  vault.write(order('b'));
  await expect(vault.flush()).rejects.toMatchObject({ code: 'account_state_unavailable' });
  expect(stored().orders[7]).toHaveLength(1);
  // Order "b" isn't written again: the vault still holds it after the failed flush and stores it
  // now.
  await vault.flush();
  expect(stored().orders[7]).toHaveLength(2);
});

it('keeps what somebody may have paid for through a sign-out, until they are back', async () => {
  const { open } = setUp(whole);
  const vault = await open();
  // The states that are to be kept alternate with those that are dropped, so the expected list
  // below also proves the order, newest first.
  for (const state of ['pending', 'configured', 'paid', 'failed', 'provision_error'] as const) {
    vault.write(order(state, { state }));
  }
  vault.select(7, selection);
  vault.clearAccount();
  await vault.flush();
  const next = await open();
  expect(next.readAuth()).toBeNull();
  expect(next.selection(7)).toBeUndefined();
  expect(next.list(7).map(({ id }) => id)).toEqual(['provision_error', 'paid', 'pending']);
});

it('waits for a key store that is closed, and takes nobody for signed out', async () => {
  // An error while reading must reach the caller. Taken for an empty store, it would look like a
  // signed-out account.
  const host = createFakeHost({
    'secrets.getForRuntime'() {
      throw new CodedError('KEY_STORE_CLOSED', 'locked');
    },
  });
  await expect(loadHostAccountVault(host, { app() {} })).rejects.toMatchObject({
    code: 'KEY_STORE_CLOSED',
  });
});

it('refuses what it could not read again', async () => {
  const vault = await setUp().open();
  // Without a token only the plain session cookie is valid, and this session has the refresh
  // cookie. The order below fails by the prefix of its `tokenName`.
  expect(() => vault.writeAuth({ ...session, accessToken: '' })).toThrow('storage');
  expect(() => vault.write(order('a', { tokenName: 'other' }))).toThrow('storage');
  expect(vault.read(7)).toBeNull();
});
