import type { PluginAuditEntry } from '../api/gate.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/** Writes to the log what became of an entry: names, counts and codes. */
export type Audit = (entry: PluginAuditEntry) => void;

/** Tells of entries that a plugin goes without. */
export const createSkipped =
  (audit: Audit, kind: 'skills' | 'agentExtensions' | 'mcp' | 'themes') =>
  ({ id: pluginId }: LoadedPlugin, errorCode: string, facts: object = {}): void =>
    audit({ pluginId, api: `plugin.${kind}.skipped`, ok: false, errorCode, ...facts });
