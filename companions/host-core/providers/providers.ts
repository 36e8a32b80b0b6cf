/*
 * Stores providers in one table and answers the calls that list, change, order and delete them.
 * Columns hold the id, position, enabled flag, cached models and time of change, while the other
 * members lie together as JSON text. Keys are not in the table: they go to the secrets under a
 * name made from the provider's id, and a row only tells whether there is one. Handlers that
 * change a provider look it up first, so that an unknown id fails before anything is written.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { HostMethods } from '#shared/host';
import { API_STYLES, type ModelBinding, OAUTH_AUTH_KIND, type ProviderRow } from '#shared/models';
import { record } from '#shared/values';
import type { Core } from '../core.ts';
import { readStoredJson } from '../database/stored-json.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { filledText, id, optionalText } from '../server/params.ts';
import type { SettingsStore } from '../settings/settings.ts';
import type { Secrets } from './secrets.ts';

/** The stored providers, in the user's order. */
export interface ProviderStore {
  /**
   * Undefined for an id that is not stored, and also for a row whose fields cannot be read.
   */
  find(id: string): ProviderRow | undefined;
  all(): ProviderRow[];
  handlers: StoreHandlers<Extract<keyof HostMethods, `providers.${string}`>>;
}

/**
 * A row as the SELECT gives it: enabled is 0 or 1, fields is JSON text, and knownModels is null
 * until a model list has been cached.
 */
interface StoredProvider {
  id: string;
  enabled: number;
  fields: string;
  knownModels: string | null;
  updatedAt: string;
}

/**
 * Only the id is checked; a loose object lets the model's other members through unchanged.
 */
const binding = z.looseObject({ id: filledText }).transform((model): ModelBinding => model);

/** The members that a caller may set. Those that only the desktop reads are kept as they are. */
export const providerFields = z.looseObject({
  name: filledText,
  vendorKey: z.string().default('custom'),
  baseUrl: z.string().trim(),
  authKind: z.string().min(1),
  apiStyle: z.enum(API_STYLES).default('chat_completions'),
  headers: z.record(z.string(), z.string()).nullish(),
  models: z.array(binding).default([]),
  defaultModelId: optionalText,
});
const changeable = providerFields.partial().extend({
  // Without their defaults: an absent member stays as it is stored.
  vendorKey: z.string().optional(),
  apiStyle: z.enum(API_STYLES).optional(),
  models: z.array(binding).optional(),
  defaultModelId: z.string().nullish(),
});

/** The name of a provider's key among the secrets. */
export const secretRef = (id: string) => `provider:${id}`;

export function createProviderStore(
  { database, now }: Core,
  { secrets, settings }: { secrets: Secrets; settings: SettingsStore },
): ProviderStore {
  const select =
    'SELECT id, enabled, fields, known_models AS knownModels, updated_at AS updatedAt FROM providers';
  // The id settles the order of rows that share a position, so that the list stays stable.
  const all = database.prepare<[], StoredProvider>(`${select} ORDER BY position, id`);
  const byId = database.prepare<[string], StoredProvider>(`${select} WHERE id = ?`);
  const insert = database.prepare(`
    INSERT INTO providers (id, position, enabled, fields, updated_at)
    VALUES (@id, (SELECT ifnull(max(position), 0) + 1 FROM providers), @enabled, @fields, @updatedAt)`);
  const update = database.prepare(
    'UPDATE providers SET enabled = @enabled, fields = @fields, updated_at = @updatedAt WHERE id = @id',
  );
  const remove = database.prepare<[string]>('DELETE FROM providers WHERE id = ?');
  const place = database.prepare<[number, string]>(
    'UPDATE providers SET position = ? WHERE id = ?',
  );
  const remember = database.prepare<[string, string]>(
    'UPDATE providers SET known_models = ? WHERE id = ?',
  );

  const fieldsOf = ({ id, fields }: StoredProvider) =>
    record(readStoredJson(`provider ${id}`, fields));
  /** A damaged provider counts as unknown. */
  const isSound = (stored: StoredProvider) => fieldsOf(stored) !== undefined;
  const rows = () => all.all().filter(isSound);
  const find = (id: string): StoredProvider | undefined => {
    const stored = byId.get(id);
    return stored && isSound(stored) ? stored : undefined;
  };

  // The columns are spread after the stored fields and so win over members of the same name in the
  // JSON. hasSecret stays true while the key store is closed, because a key that may still open
  // counts as present.
  const rowOf = (row: StoredProvider): ProviderRow => {
    const { id, enabled, updatedAt } = row;
    const stored = fieldsOf(row) as Omit<ProviderRow, 'id'>;
    const hasSecret = secrets.has(secretRef(id));
    return {
      ...stored,
      id,
      enabled: enabled === 1,
      hasSecret,
      hasOauth: stored.authKind === OAUTH_AUTH_KIND && hasSecret,
      updatedAt,
    };
  };
  const get = (id: string): StoredProvider => {
    const stored = find(id);
    if (stored) return stored;
    throw new CodedError('NOT_FOUND', `provider ${id} is unknown`);
  };
  /** Later than the row's last change, also for two changes within one tick of the clock. */
  const changeTime = (before?: string) =>
    new Date(Math.max(now().getTime(), before ? Date.parse(before) + 1 : 0)).toISOString();

  // Merges at the top level only: a given models list replaces the stored one as a whole, and a
  // null is stored as null. Without a value for enabled, the column keeps what it has. If the
  // clock still shows the millisecond of the last change, say .500, the new time is .501.
  function change(id: string, changes: Record<string, unknown>, enabled?: boolean): ProviderRow {
    const stored = get(id);
    update.run({
      id,
      enabled: enabled === undefined ? stored.enabled : Number(enabled),
      fields: JSON.stringify({ ...fieldsOf(stored), ...changes }),
      updatedAt: changeTime(stored.updatedAt),
    });
    return rowOf(get(id));
  }

  const named = z.object({ id });
  return {
    find(id) {
      const stored = find(id);
      return stored && rowOf(stored);
    },
    all: () => rows().map(rowOf),
    handlers: {
      'providers.list': accept(
        z.object({ includeDisabled: z.boolean().default(true) }),
        ({ includeDisabled }) => ({
          providers: rows()
            .filter(({ enabled }) => includeDisabled || enabled === 1)
            .map(rowOf),
        }),
      ),
      'providers.get': accept(named, ({ id }) => {
        // An unknown id gives an empty answer here, where the handlers that change a provider
        // throw NOT_FOUND.
        const stored = find(id);
        return stored ? { provider: rowOf(stored) } : {};
      }),
      'providers.create': accept(
        providerFields.extend({
          secretValue: z.string().nullish(),
          enabled: z.boolean().default(true),
        }),
        ({ secretValue, enabled, id: _given, ...fields }) => {
          // The loose schema would let a caller's own id through, so it is taken out of the fields
          // and a fresh one is made.
          const id = randomUUID();
          insert.run({
            id,
            enabled: Number(enabled),
            fields: JSON.stringify(fields),
            updatedAt: changeTime(),
          });
          // Comes before the row is built, so that hasSecret in the answer is already true.
          if (secretValue) secrets.write(secretRef(id), secretValue);
          return { provider: rowOf(get(id)) };
        },
      ),
      'providers.update': accept(
        changeable.extend({
          id,
          secretValue: z.string().nullish(),
          enabled: z.boolean().optional(),
        }),
        ({ id, secretValue, enabled, ...changes }) => {
          // Called for its error alone: without it, a key could be stored for a provider that does
          // not exist.
          get(id);
          // A form whose key field was left blank means the key that is stored.
          if (secretValue) secrets.write(secretRef(id), secretValue);
          return { provider: change(id, changes, enabled) };
        },
      ),
      'providers.delete': accept(named, ({ id }) => {
        // Needs no lookup, so a row with damaged fields can be deleted too. An unknown id gives
        // ok: false.
        secrets.write(secretRef(id), '');
        const ok = remove.run(id).changes > 0;
        // Has to follow the removal, so that the deleted id is no longer in the list. Damaged rows
        // are still in it, as all.all() does not filter them.
        settings.keepImageModelsOf(all.all().map((row) => row.id));
        return { ok };
      }),
      'providers.reorder': accept(z.object({ ids: z.array(id) }), ({ ids }) => {
        // Providers that the caller left out, damaged ones among them, follow the given ones in
        // their present order. With a, b, c stored and only c given, c gets 0, a gets 1 and b gets
        // 2.
        const others = all.all().flatMap(({ id }) => (ids.includes(id) ? [] : id));
        for (const [position, id] of [...ids, ...others].entries()) place.run(position, id);
        return { providers: rows().map(rowOf) };
      }),
      'providers.getSecret': accept(named, ({ id }) => ({ value: secrets.read(secretRef(id)) })),
      'providers.setSecret': accept(named.extend({ value: z.string() }), ({ id, value }) => {
        // An empty value takes the key away here, whereas an update ignores it.
        get(id);
        secrets.write(secretRef(id), value);
        // No field changes, but the provider's time of change moves on with its key.
        return { provider: change(id, {}) };
      }),
      'providers.getCachedModels': accept(named, ({ id }) => ({
        models: (readStoredJson(`models of ${id}`, get(id).knownModels ?? '[]') ?? []) as unknown[],
      })),
      'providers.setCachedModels': accept(
        named.extend({ models: z.array(z.unknown()) }),
        ({ id, models }) => {
          // The UPDATE would pass over an unknown id in silence, so this lookup raises the error.
          // The list has its own column and leaves the time of change alone.
          get(id);
          remember.run(JSON.stringify(models), id);
          return { ok: true };
        },
      ),
    },
  };
}
