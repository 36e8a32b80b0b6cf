import {
  type AccountKey,
  type AccountKeyPage,
  isKeyName,
  type KeyGroupOptions,
} from '#shared/account';
import { type JsonRecord, record } from '#shared/values';
import { invalidInput, invalidResponse, isCount, isId, isTime } from '../checks.ts';
import type { AccountSessionClient, SaveKey } from '../contract.ts';
import { AccountError } from '../error.ts';
import { currentKeyGroup, loadKeyGroups, readKeyRouting, routingFields } from './key-groups.ts';
import { createKey, type RoutingFields, readKeyValue, signedInUser } from './key-requests.ts';

const PAGE_SIZE = 20;
const MAX_PAGE = 100_000;

/** Creating, changing and using the user's API keys. Ids, names and routing come from the page. */
export interface AccountKeys {
  list(page?: unknown): Promise<AccountKeyPage>;
  /** Lists the groups that keys can be routed to; with a key's id, also its present one. */
  groups(id?: unknown): Promise<KeyGroupOptions>;
  /** Without routing, the key belongs to the user's own group. */
  create(name: unknown, routing?: unknown): Promise<void>;
  setGroup(id: unknown, routing: unknown): Promise<void>;
  rename(id: unknown, name: unknown): Promise<void>;
  delete(id: unknown): Promise<void>;
  /** The key itself. */
  reveal(id: unknown): Promise<string>;
  copyKey(id: unknown): Promise<void>;
  /** Has the agent work with the key, which must be usable. */
  use(id: unknown): Promise<void>;
}

export interface AccountKeysOptions {
  http: AccountSessionClient;
  saveKey: SaveKey;
  /** The key that the agent works with now, as far as it is this user's. */
  selectedId(userId: number): number | undefined;
  /** Puts a key on the clipboard. */
  copy(key: string): void | Promise<void>;
}

function keyId(id: unknown): number {
  if (isId(id)) return id;
  throw invalidInput('Invalid API key identity');
}

function keyName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (isKeyName(name)) return name;
  throw new AccountError('invalid_key_name', 'API key names must contain 1 to 50 UTF-8 bytes');
}

/** A key that has been read: what is decided about it belongs to the same session. */
interface KeyDetails {
  id: number;
  details: JsonRecord;
  epoch: number;
}

export function createAccountKeys(options: AccountKeysOptions): AccountKeys {
  const { http, saveKey, selectedId, copy } = options;
  let isSelecting = false;

  async function details(given: unknown): Promise<KeyDetails & { key: AccountKey }> {
    const id = keyId(given);
    const userId = signedInUser(http);
    const { epoch } = http;
    const found = record(await http.ask(epoch, `/api/token/${id}`));
    if (found?.id !== id) throw invalidResponse('API key identity does not match');
    return { id, details: found, key: keyMetadata(found, { userId, now: http.now() }), epoch };
  }

  async function read(given: unknown, { requireUsable = false } = {}) {
    const { id, key, epoch } = await details(given);
    if (requireUsable && !key.usable) {
      throw new AccountError(
        'key_unavailable',
        'Choose an enabled, unexpired API key with available quota',
      );
    }
    const value = await readKeyValue(http, epoch, id);
    return { id, userId: signedInUser(http), epoch, value };
  }

  /** Sends all settings of the key back: those left out would be reset. */
  async function writeDetails(
    { id, details: known, epoch }: KeyDetails,
    name: unknown,
    routing?: RoutingFields,
  ): Promise<void> {
    const { group, expired_time, unlimited_quota, remain_quota } = known;
    const { model_limits_enabled, model_limits, allow_ips, cross_group_retry } = known;
    const isWhole =
      typeof model_limits_enabled === 'boolean' &&
      typeof model_limits === 'string' &&
      (allow_ips === null || typeof allow_ips === 'string') &&
      typeof cross_group_retry === 'boolean';
    if (!isWhole) throw invalidResponse('API key settings are unavailable');
    await http.ask(epoch, '/api/token/', 'PUT', {
      id,
      name,
      group,
      expired_time,
      unlimited_quota,
      remain_quota,
      model_limits_enabled,
      model_limits,
      allow_ips,
      cross_group_retry,
      ...routing,
    });
  }

  return {
    async list(page = 1) {
      if (!isId(page) || page > MAX_PAGE) throw invalidInput('Invalid API key page');
      const userId = signedInUser(http);
      const path = `/api/token/?p=${page}&page_size=${PAGE_SIZE}`;
      const { items: rows, total } = record(await http.ask(http.epoch, path)) ?? {};
      const isPage = Array.isArray(rows) && rows.length <= PAGE_SIZE;
      if (!isPage || !isCount(total) || total < rows.length) {
        throw invalidResponse('API key catalogue is unavailable');
      }
      const reading = { userId, now: http.now(), selectedId: selectedId(userId) };
      const items = rows.map((row) => keyMetadata(row, reading));
      if (new Set(items.map(({ id }) => id)).size < items.length) {
        throw invalidResponse('Duplicate API key identity');
      }
      return { userId, page, pageSize: PAGE_SIZE, total, items };
    },

    async groups(id) {
      if (id !== undefined) keyId(id);
      const { epoch } = http;
      const found = await loadKeyGroups(http);
      if (id === undefined) return found;
      const routing = readKeyRouting((await details(id)).details);
      http.assertEpoch(epoch);
      return { ...found, routing };
    },

    async create(given, routing) {
      const name = keyName(given);
      signedInUser(http);
      const { epoch } = http;
      const fields =
        routing === undefined
          ? { group: (await currentKeyGroup(http)).group, cross_group_retry: false }
          : routingFields(routing, await loadKeyGroups(http));
      http.assertEpoch(epoch);
      await createKey(http, epoch, { name, ...fields });
    },

    async setGroup(id, routing) {
      const found = await details(id);
      const fields = routingFields(routing, await loadKeyGroups(http));
      http.assertEpoch(found.epoch);
      await writeDetails(found, found.key.name, fields);
    },

    async rename(id, given) {
      const name = keyName(given);
      await writeDetails(await details(id), name);
    },

    async delete(given) {
      const { id, epoch } = await details(given);
      await http.ask(epoch, `/api/token/${id}`, 'DELETE');
    },

    reveal: async (id) => (await read(id)).value,
    copyKey: async (id) => copy((await read(id)).value),

    async use(given) {
      if (isSelecting) {
        throw new AccountError('operation_in_progress', 'API key selection is in progress');
      }
      isSelecting = true;
      try {
        const { id, userId, epoch, value } = await read(given, { requireUsable: true });
        await saveKey(value, { userId, tokenId: id });
        http.assertEpoch(epoch);
      } finally {
        isSelecting = false;
      }
    },
  };
}

const STATUSES = new Map<unknown, AccountKey['status']>([
  [1, 'enabled'],
  [2, 'disabled'],
  [3, 'exhausted'],
  [4, 'expired'],
]);

/** The part of a key's description that the page may know. */
function keyMetadata(
  value: unknown,
  { userId, now, selectedId }: { userId: number; now: number; selectedId?: number | undefined },
): AccountKey {
  const { id, user_id, name, group, status, expired_time, unlimited_quota, remain_quota } =
    record(value) ?? {};
  const isWhole =
    isId(id) &&
    user_id === userId &&
    typeof name === 'string' &&
    typeof group === 'string' &&
    Number.isSafeInteger(status) &&
    (expired_time === -1 || isTime(expired_time)) &&
    typeof unlimited_quota === 'boolean' &&
    typeof remain_quota === 'number' &&
    Number.isSafeInteger(remain_quota);
  if (!isWhole) throw invalidResponse('Invalid API key metadata');

  const expiresAt = expired_time === -1 ? null : expired_time;
  let standing = STATUSES.get(status) ?? 'unknown';
  if (standing === 'enabled') {
    if (expiresAt !== null && expiresAt <= now) standing = 'expired';
    else if (!unlimited_quota && remain_quota <= 0) standing = 'exhausted';
  }
  return {
    id,
    name,
    group,
    status: standing,
    expiresAt,
    usable: standing === 'enabled',
    selected: id === selectedId,
  };
}
