import { CodedError } from '#shared/errors';
import type { PluginSource, PluginUpdate } from '#shared/host';
import type { PluginManifest, PluginProviderContribution } from '#shared/plugins';
import type { ActivationScope } from '#shared/projects';
import type { Core } from '../core.ts';
import { readStoredJson } from '../database/stored-json.ts';
import type { PluginProviders } from '../providers/of-plugins.ts';

/** The stored record of an installed plugin. The rest stands in its manifest. */
export interface PluginEntry {
  id: string;
  source: PluginSource;
  /** The plugin's folder. */
  path: string;
  enabled: boolean;
  autoUpdate: boolean;
  /** The permissions that the user has accepted. */
  granted: string[];
  /**
   * The access that the manifest of a plugin under development asked for when the user accepted it.
   * The author may change it while the application is closed.
   */
  accepted?: Pick<PluginManifest, 'permissions' | 'fs' | 'net'>;
  scope?: ActivationScope;
  /** The providers that the manifest declares; they are used while the plugin is on. */
  providers?: PluginProviderContribution[] | null;
  /** An update that turned out to want more than it said. */
  heldBack?: PluginUpdate;
}

/** The installed plugins, in the order of their ids. */
export interface PluginRegistry {
  list(): PluginEntry[];
  find(id: string): PluginEntry | undefined;
  /** Fails with "PLUGIN_NOT_FOUND". */
  get(id: string): PluginEntry;
  put(entry: PluginEntry): void;
  remove(id: string): void;
}

export function createPluginRegistry(
  { database }: Core,
  providers: PluginProviders,
): PluginRegistry {
  const all = database.prepare<[], { id: string; fields: string }>(
    'SELECT id, fields FROM plugins ORDER BY id',
  );
  const one = database.prepare<[string], { id: string; fields: string }>(
    'SELECT id, fields FROM plugins WHERE id = ?',
  );
  const put = database.prepare<[string, string]>(
    'INSERT INTO plugins (id, fields) VALUES (?, ?) ON CONFLICT DO UPDATE SET fields = excluded.fields',
  );
  const remove = database.prepare<[string]>('DELETE FROM plugins WHERE id = ?');

  const entryOf = ({ id, fields }: { id: string; fields: string }) => {
    const stored = readStoredJson(`plugin ${id}`, fields) as Omit<PluginEntry, 'id'> | undefined;
    return stored && { ...stored, id };
  };
  const find = (id: string) => {
    const row = one.get(id);
    return row && entryOf(row);
  };

  return {
    list: () => all.all().flatMap((row) => entryOf(row) ?? []),
    find,
    get(id) {
      const entry = find(id);
      if (entry) return entry;
      throw new CodedError('PLUGIN_NOT_FOUND', `plugin ${id} is not installed`);
    },
    put: database.transaction(({ id, ...fields }: PluginEntry) => {
      put.run(id, JSON.stringify(fields));
      const mayDeclare = fields.granted.includes('provider.register');
      providers.follow(id, (mayDeclare && fields.providers) || [], fields.enabled);
    }),
    remove: database.transaction((id: string) => {
      remove.run(id);
      providers.follow(id, [], false);
    }),
  };
}
