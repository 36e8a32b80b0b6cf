/** A plugin as host-core keeps it; its code runs in the desktop. */
export interface PluginRow {
  id: string;
  enabled: boolean;
  /** Absent while its files are missing. */
  path?: string;
  /** What the user has granted it. */
  permissions?: string[];
  /** "dev" for a folder that its author is working on. */
  source?: string;
  /** Where it is active; everywhere when absent. */
  scope?: unknown;
}

/** What became of a "plugins.execute" notification. */
export interface PluginExecutionResult {
  executionId: string;
  ok: boolean;
  /** The tool's own result, or `{ error }` with the reason of a failure. */
  content: unknown;
  errorCode?: string;
}

export interface PluginMethods {
  'plugins.list': () => { plugins: PluginRow[] };
  /** Registers the folder of a plugin under development, and answers what it may do. */
  'plugins.loadDev': (params: { path: string }) => { plugin: PluginRow };
  'plugins.setLocale': (params: { locale: string }) => { ok: boolean };
  'plugins.resolveExecution': (params: PluginExecutionResult) => { ok: boolean };
}
