import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/** A record of what a plugin has done or wanted, for the log. */
export interface PluginAuditEntry {
  pluginId: string;
  /** The name of the call, or of the permission that was missing. */
  api: string;
  ok?: boolean;
  errorCode?: string;
  [fact: string]: unknown;
}

/** Writes to the log: names, counts and codes, never contents or keys. */
export type Audit = (entry: PluginAuditEntry) => void;

/** Tells of entries of a manifest that a plugin goes without. */
export const createSkipped =
  (audit: Audit, kind: 'skills' | 'agentExtensions' | 'mcp' | 'themes' | 'services') =>
  ({ id: pluginId }: LoadedPlugin, errorCode: string, facts: object = {}): void =>
    audit({ pluginId, api: `plugin.${kind}.skipped`, ok: false, errorCode, ...facts });
