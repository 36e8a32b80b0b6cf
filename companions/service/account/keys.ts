/*
 * Lets users list, make, change and delete their API keys, and decides whether a key may be used.
 * Requests reach a key through `keysOf` and `keyOf`, which look only among those of the signed-in
 * user. Both creating and changing pass the body through `settingsOf`, which checks it whole
 * before anything in `state` is touched; then the store is saved. Lists and single answers leave
 * out the value of a key, which has a route of its own.
 */
import { randomInt } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { JsonRecord } from '#shared/values';
import type { Route } from '../http.ts';
import { accountRoute, type Call, nowInSeconds, Refusal, textOf } from './envelope.ts';
import { groupOf, groupsOf } from './plans.ts';
import type { ApiKey, Store, User } from './store.ts';

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';
/** Most groups that one key can name for "auto". */
const MAX_AUTO_GROUPS = 3;
const ENABLED = 1;
const DISABLED = 2;

/**
 * Each of the 48 characters is drawn by the cryptographic `randomInt`, evenly from 62 letters and
 * digits. With its prefix a value has 51 characters.
 */
export const newKeyValue = (): string =>
  `sk-${Array.from({ length: 48 }, () => LETTERS[randomInt(LETTERS.length)]).join('')}`;

/** A key that never expires and has no quota of its own. It works once it is among the others. */
export function newKey(store: Store, user: User, name: string, key = newKeyValue()): ApiKey {
  // The object is not added to the store here; the caller has to push it and save. These members
  // also serve as the defaults when a new key is made from a request.
  return {
    id: store.nextId(),
    user_id: user.id,
    key,
    name,
    group: groupOf(store.state, user),
    status: ENABLED,
    created_time: nowInSeconds(),
    expired_time: -1,
    unlimited_quota: true,
    remain_quota: 0,
    used_quota: 0,
    model_limits_enabled: false,
    model_limits: '',
    allow_ips: '',
    cross_group_retry: false,
    auto_groups: [],
  };
}

/**
 * All three conditions must hold. The expiry is in seconds and exclusive: a key with
 * `expired_time` 1000 works at 999 and no longer at 1000. `remain_quota` counts only for a key
 * that is not unlimited.
 */
export const isUsable = (key: ApiKey): boolean =>
  key.status === ENABLED &&
  (key.expired_time === -1 || key.expired_time > nowInSeconds()) &&
  (key.unlimited_quota || key.remain_quota > 0);

/** The key as lists show it: its value is asked for by itself. */
const withoutValue = ({ key: _, ...rest }: ApiKey) => rest;

export interface KeyRoutesOptions {
  store: Store;
  userOf(request: IncomingMessage): User;
}

export function keyRoutes({ store, userOf }: KeyRoutesOptions): Route[] {
  const { state } = store;

  // New keys are pushed at the end, so reversing puts the newest first. `filter` has already made
  // a new array, and the order in `state` is not disturbed.
  const keysOf = (user: User) => state.keys.filter((key) => key.user_id === user.id).reverse();

  // The key of another user gives the same 404 as one that does not exist. The comparison is
  // strict: an `id` from the body must be a number, and the text "7" does not find key 7.
  function keyOf({ request, params }: Call, id: unknown = Number(params.id)): ApiKey {
    const key = keysOf(userOf(request)).find((one) => one.id === id);
    if (key) return key;
    throw new Refusal(404, 'There is no such key.', 'KEY_NOT_FOUND');
  }

  function page(url: URL, keys: ApiKey[]) {
    // Missing, zero or unreadable numbers fall back to page 1 and 20 items, and sizes are held
    // between 1 and 100. Page 2 with size 20 takes `slice(20, 40)`; a page beyond the end is
    // empty, while `total` still counts all the keys given.
    const number = Math.max(1, Number(url.searchParams.get('p')) || 1);
    const size = Math.min(100, Math.max(1, Number(url.searchParams.get('page_size')) || 20));
    const items = keys.slice((number - 1) * size, number * size).map(withoutValue);
    return { data: { page: number, page_size: size, total: keys.length, items } };
  }

  /** Reads the settings of a key from the body, over its present ones. */
  function settingsOf(user: User, body: JsonRecord, present: ApiKey): Partial<ApiKey> {
    // `textOf` admits up to 100 characters before trimming; the limit of 50 is in bytes of UTF-8.
    // A name of 20 characters with three bytes each has 60 and is refused, and so is one of spaces
    // alone.
    const name = textOf(body, 'name').trim();
    if (!name || Buffer.byteLength(name) > 50) {
      throw new Refusal(400, 'A name has 1 to 50 bytes.', 'BAD_REQUEST');
    }
    // Takes a member from the body only if it has the type of the present one. A missing member or
    // one of another type is not refused: the present value stays.
    const pick = <Name extends keyof ApiKey>(member: Name): ApiKey[Name] =>
      typeof body[member] === typeof present[member]
        ? (body[member] as ApiKey[Name])
        : present[member];
    const group = pick('group');
    const groups = groupsOf(state, user);
    // Anything but a list counts as empty here and passes the check below. Whether a list was sent
    // at all is asked again when the result is built.
    const autoGroups: unknown[] = Array.isArray(body.auto_groups) ? body.auto_groups : [];
    const isKnown = (one: unknown) => typeof one === 'string' && one !== 'auto' && one in groups;
    // A key may stay in a group that its user has left.
    if (group !== present.group && !(group in groups)) {
      throw new Refusal(403, `The group "${group}" is not open to you.`, 'GROUP_FORBIDDEN');
    }
    // Holds whatever the group is. `auto` cannot itself stand in the list, since it is the choice
    // that the list spells out.
    if (autoGroups.length > MAX_AUTO_GROUPS || !autoGroups.every(isKnown)) {
      throw new Refusal(400, 'These groups cannot be tried in turn.', 'GROUP_FORBIDDEN');
    }
    // Members left out, such as `id`, `user_id`, `key` and `used_quota`, cannot be changed by a
    // request. Leaving `auto` empties `auto_groups`; staying in it without sending a list leaves
    // that member out of the result, so `Object.assign` keeps the old list.
    return {
      name,
      group,
      status: body.status === ENABLED || body.status === DISABLED ? body.status : present.status,
      expired_time: pick('expired_time'),
      unlimited_quota: pick('unlimited_quota'),
      remain_quota: pick('remain_quota'),
      model_limits_enabled: pick('model_limits_enabled'),
      model_limits: pick('model_limits'),
      allow_ips: pick('allow_ips'),
      cross_group_retry: pick('cross_group_retry'),
      // A request that only renames a key leaves its groups out.
      ...(group !== 'auto' && { auto_groups: [] }),
      ...(group === 'auto' &&
        Array.isArray(body.auto_groups) && { auto_groups: autoGroups as string[] }),
    };
  }

  return [
    accountRoute('GET', /^\/api\/token\/search$/, ({ request, url }) => {
      const keyword = url.searchParams.get('keyword') ?? '';
      return page(
        url,
        keysOf(userOf(request)).filter(({ name }) => name.includes(keyword)),
      );
    }),
    accountRoute('GET', /^\/api\/token\/auto-groups$/, ({ request }) => {
      const groups = Object.keys(groupsOf(state, userOf(request)));
      return {
        data: { groups: groups.filter((name) => name !== 'auto'), max_count: MAX_AUTO_GROUPS },
      };
    }),
    accountRoute('GET', /^\/api\/token\/?$/, ({ request, url }) =>
      page(url, keysOf(userOf(request))),
    ),
    accountRoute('GET', /^\/api\/token\/(?<id>\d+)$/, (call) => ({
      data: withoutValue(keyOf(call)),
    })),
    accountRoute('POST', /^\/api\/token\/(?<id>\d+)\/key$/, (call) => ({
      data: { key: keyOf(call).key },
    })),
    accountRoute('POST', /^\/api\/token\/?$/, async ({ request, body }) => {
      const user = userOf(request);
      // The empty name is never stored: `settingsOf` demands one from the body. If it throws,
      // nothing has been pushed.
      const key = newKey(store, user, '');
      state.keys.push({ ...key, ...settingsOf(user, body, key) });
      await store.save();
      return {};
    }),
    accountRoute('PUT', /^\/api\/token\/?$/, async (call) => {
      const key = keyOf(call, call.body.id);
      // `settingsOf` finishes before `Object.assign` begins, so a refused request leaves the key
      // as it was. The key is changed in place, being the object in `state.keys`.
      Object.assign(key, settingsOf(userOf(call.request), call.body, key));
      await store.save();
      return { data: withoutValue(key) };
    }),
    accountRoute('DELETE', /^\/api\/token\/(?<id>\d+)$/, async (call) => {
      const key = keyOf(call);
      // Replaces the array instead of cutting it, so other code must read `state.keys` afresh and
      // not hold on to it.
      state.keys = state.keys.filter((one) => one !== key);
      await store.save();
      return {};
    }),
  ];
}
