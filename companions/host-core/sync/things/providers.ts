/*
 * Translates rows of the `providers` table into flat members and back, leaving out what is secret.
 * A header travels as its name alone, and the key does not travel at all; `write` fills in both
 * from what this device has. When a provider is deleted, its key and headers go to `kept`, and
 * they come back once it returns with the same address. Providers that are not the user's own are
 * reported as OWN, and `write` refuses them.
 */
import { type ProviderRow, TESSARY_BASE_URL, TESSARY_VENDOR_KEY } from '#shared/models';
import { type Json, record, withoutEnd } from '#shared/values';
import type { Core } from '../../core.ts';
import { readStoredJson } from '../../database/stored-json.ts';
import { type ProviderStore, providerFields, secretRef } from '../../providers/providers.ts';
import type { Secrets } from '../../providers/secrets.ts';
import type { Members } from '../record.ts';
import type { KeptSecrets } from './kept-secrets.ts';
import { MISSING, OWN, type Standing, type StoredThings, UNREADABLE } from './things.ts';

interface Row {
  id: string;
  position: number;
  enabled: number;
  fields: string;
}

const PREFIX = 'provider:';
const HEADER = 'header:';
const MODEL = 'model:';

/** What the user has typed for a provider on this device alone. */
type Typed = { key: string | null; headers: ProviderRow['headers'] } | undefined;

/**
 * Fields that can't be read give `undefined`. `standingOf` then says UNREADABLE, and `write` goes
 * on as if nothing had been typed here.
 */
const parseRow = ({ id, fields }: Pick<Row, 'id' | 'fields'>) =>
  record(readStoredJson(`provider ${id}`, fields)) as Partial<ProviderRow> | undefined;

/** Neither those of the service, which each account brings, nor those that come with a plugin. */
export const isOwnProvider = ({
  ownerPluginId,
  vendorKey,
  baseUrl = '',
}: Partial<ProviderRow>): boolean =>
  !ownerPluginId &&
  vendorKey !== TESSARY_VENDOR_KEY &&
  withoutEnd(baseUrl, '/') !== TESSARY_BASE_URL;

/** The providers that the user has set up, without their keys and the values of their headers. */
export function providerThings(
  { database, now }: Core,
  {
    secrets,
    kept,
    providers,
  }: { secrets: Secrets; kept: KeptSecrets; providers: Pick<ProviderStore, 'handlers'> },
): StoredThings {
  const select = 'SELECT id, position, enabled, fields FROM providers';
  const all = database.prepare<[], Row>(`${select} ORDER BY id`);
  const byId = database.prepare<[string], Row>(`${select} WHERE id = ?`);
  const put = database.prepare(`
    INSERT INTO providers (id, position, enabled, fields, updated_at)
    VALUES (@id, @position, @enabled, @fields, @updatedAt)
    ON CONFLICT DO UPDATE SET position = excluded.position, enabled = excluded.enabled,
      fields = excluded.fields, updated_at = excluded.updated_at`);

  function standingOf(row: Row): Standing {
    const stored = parseRow(row);
    if (!stored) return UNREADABLE;
    if (!isOwnProvider(stored)) return OWN;
    const { headers, models = [], ...fields } = stored;
    // Position and `enabled` have columns of their own, which win over anything of that name in
    // the fields.
    const members: Members = { ...(fields as Members), position: row.position };
    members.enabled = row.enabled === 1;
    // `true` says only that there is such a header; its value stays here.
    for (const name of Object.keys(headers ?? {})) members[HEADER + name] = true;
    for (const model of models) members[MODEL + model.id] = model as unknown as Json;
    // Models a and b become `model:a` and `model:b`, so their order needs a member of its own. A
    // single model needs none.
    if (models.length > 1) members.modelOrder = models.map(({ id }) => id);
    return { is: 'here', members };
  }
  const idOf = (key: string) => key.slice(PREFIX.length);

  return {
    isStored: true,
    mayYield: (member) => member === 'position' || member === 'modelOrder',
    label: (_key, { name, baseUrl }) => [name, baseUrl].filter(Boolean).join(' · '),
    guarded(wanted, before, key) {
      // The key that is stored here would go to the new address.
      const stored = byId.get(idOf(key));
      const hasHeaders = Object.keys(before ?? {}).some((name) => name.startsWith(HEADER));
      // Header values count as much as the key, since they too would be sent to the new address.
      const isSecret = hasHeaders || secrets.has(secretRef(idOf(key)));
      return stored && isSecret && wanted.baseUrl !== before?.baseUrl ? ['baseUrl'] : [];
    },
    lacks: () => undefined,
    // `all()` fetches the rows before the first one is handed out, so no query is left open while
    // the caller works with them.
    *read() {
      for (const row of all.all()) yield [PREFIX + row.id, standingOf(row)];
    },
    look(key) {
      const row = byId.get(idOf(key));
      return row ? standingOf(row) : MISSING;
    },
    write(key, wanted) {
      const id = idOf(key);
      const row = byId.get(id);
      const before = row && parseRow(row);
      // Comes before both branches, so that such a provider is neither deleted nor overwritten.
      if (before && !isOwnProvider(before)) throw new Error('the provider is not the user’s own');
      if (!wanted) {
        if (before) {
          // Key and headers must be taken before the deletion below, and are kept with the address
          // they were typed for.
          const typed: Typed = { key: secrets.read(secretRef(id)), headers: before.headers };
          kept.keep(key, before.baseUrl ?? '', typed as Json);
        }
        providers.handlers['providers.delete']({ id });
        return;
      }
      const { position = 0, enabled = true, modelOrder, ...members } = wanted;
      const order = Array.isArray(modelOrder) ? modelOrder : [];
      const entries = Object.entries(members);
      // With the order b, a, model b gets 0 and a gets 1, while a model that the order leaves out
      // gets 2 and goes to the end.
      const placeOf = (model: Json) => {
        const place = order.indexOf(record(model)?.id as Json);
        return place < 0 ? order.length : place;
      };
      // What was kept is looked for only when there is no readable row here. For another address
      // nothing is found.
      const typed = before ? undefined : (kept.find(key, String(wanted.baseUrl)) as Typed);
      const entered = before?.headers ?? typed?.headers;
      // The wanted headers decide which names there are, the device which values they have. A
      // header that has no value here yet is stored with an empty one.
      const headers = entries.flatMap(([name]) => {
        const header = name.slice(HEADER.length);
        return name.startsWith(HEADER) ? [[header, entered?.[header] ?? '']] : [];
      });
      // Members with a prefix are left out of the plain fields and put together again as `headers`
      // and `models`. Invalid fields throw here, before anything is stored.
      const { headers: given, ...fields } = providerFields.parse({
        ...Object.fromEntries(entries.filter(([name]) => !/^(header|model):/.test(name))),
        ...(headers.length > 0 && { headers: Object.fromEntries(headers) }),
        models: entries
          .flatMap(([name, value]) => (name.startsWith(MODEL) ? [value] : []))
          .sort((a, b) => placeOf(a) - placeOf(b)),
      });
      // Checked again, as the wanted fields may themselves name the service or a plugin.
      if (!isOwnProvider(fields)) throw new Error('the provider is not the user’s own');
      put.run({
        id,
        position: Number(position),
        enabled: Number(enabled !== false),
        fields: JSON.stringify({ ...fields, ...(given && { headers: given }) }),
        updatedAt: now().toISOString(),
      });
      // Set only for a provider that has come back, so an existing key is not touched.
      if (typed?.key) secrets.write(secretRef(id), typed.key);
      // Comes last: if anything above throws, what was typed is still kept for another try.
      kept.forget(key);
    },
  };
}
