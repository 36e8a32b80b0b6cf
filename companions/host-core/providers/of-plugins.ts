/*
 * Turns each provider that a plugin declares into a row of the providers table whose id begins
 * with the plugin's own prefix. One call to follow reads the plugin's present rows, writes the
 * declared providers, and removes the rows that were not declared again. Secrets are stored apart
 * from the rows, so a key survives as long as its provider stays declared at the same origin.
 */
import type { ModelBinding, ProviderRow } from '#shared/models';
import type { PluginProviderContribution } from '#shared/plugins';
import { record } from '#shared/values';
import type { Core } from '../core.ts';
import { readStoredJson } from '../database/stored-json.ts';
import { secretRef } from './providers.ts';
import type { Secrets } from './secrets.ts';

/** Keeps the providers that plugins declare beside the user's own. */
export interface PluginProviders {
  /** Makes the plugin's providers those that are declared now. They keep their keys. */
  follow(pluginId: string, declared: readonly PluginProviderContribution[], enabled: boolean): void;
}

const modelOf = ({ id, name, ...model }: PluginProviderContribution['models'][number]) =>
  ({ ...model, id: id.trim(), ...(name && { alias: name }) }) as ModelBinding;

const fieldsOf = (
  ownerPluginId: string,
  provider: PluginProviderContribution,
): Omit<ProviderRow, 'id' | 'enabled' | 'hasSecret' | 'hasOauth' | 'updatedAt'> => ({
  ownerPluginId,
  name: provider.name,
  vendorKey: provider.vendorKey ?? 'custom',
  baseUrl: provider.baseUrl ?? '',
  authKind: provider.authKind ?? 'api_key',
  apiStyle: provider.apiStyle ?? 'chat_completions',
  models: provider.models.map(modelOf),
});

/**
 * Compares origins only: a new path keeps the key, while another scheme, host or port drops it. An
 * address that cannot be parsed counts as an empty origin.
 */
const hostOf = (address: unknown) =>
  typeof address === 'string' && URL.canParse(address) ? new URL(address).origin : '';

export function createPluginProviders({ database, now }: Core, secrets: Secrets): PluginProviders {
  const owned = database.prepare<[string, string], { id: string; fields: string }>(
    'SELECT id, fields FROM providers WHERE id > ? AND id < ?',
  );
  // A new row goes to the end, at position 1 in an empty table. A present row keeps its position
  // and cached models, and its time of change moves only when something differs.
  const put = database.prepare(`
    INSERT INTO providers (id, position, enabled, fields, updated_at)
    VALUES (@id, (SELECT ifnull(max(position), 0) + 1 FROM providers), @enabled, @fields, @updatedAt)
    ON CONFLICT DO UPDATE
    SET enabled = excluded.enabled, fields = excluded.fields, updated_at = excluded.updated_at
    WHERE enabled <> excluded.enabled OR fields <> excluded.fields`);
  const remove = database.prepare<[string]>('DELETE FROM providers WHERE id = ?');

  return {
    follow(pluginId, declared, enabled) {
      // ";" comes right after ":", so these are all that begin with the plugin's id and a colon.
      const rows = owned.all(`plugin:${pluginId}:`, `plugin:${pluginId};`);
      const left = new Map(rows.map(({ id, fields }) => [id, fields]));
      for (const provider of declared) {
        const id = `plugin:${pluginId}:${provider.id}`;
        const fields = fieldsOf(pluginId, provider);
        const before = record(readStoredJson(`provider ${id}`, left.get(id) ?? '{}'))?.baseUrl;
        // The user has given the key for another place.
        if (hostOf(before) !== hostOf(fields.baseUrl)) secrets.write(secretRef(id), '');
        left.delete(id);
        put.run({
          id,
          enabled: Number(enabled),
          fields: JSON.stringify(fields),
          updatedAt: now().toISOString(),
        });
      }
      // What is still in the map was not declared this time, so an empty declaration removes all
      // the plugin's providers.
      for (const id of left.keys()) {
        secrets.write(secretRef(id), '');
        remove.run(id);
      }
    },
  };
}
