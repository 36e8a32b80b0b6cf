import type { Contributions } from '#main/contributions';
import type { UtilityProcesses } from '#platform';
import type { HostApiName, PluginFsPolicy, PluginManifest } from '#shared/plugins';
import type { Handler } from '../api/handler.ts';
import type { PluginCrash, PluginRun } from './run.ts';

/** What the log keeps of a plugin's doings. */
export interface PluginAuditEntry {
  pluginId: string;
  /** The name of the call, or of the permission that was missing. */
  api: string;
  ok?: boolean;
  errorCode?: string;
  [fact: string]: unknown;
}

/** How one of a plugin's resident services is. */
export interface PluginServiceState {
  pluginId: string;
  serviceId: string;
  label: string;
  /** "stopped" is told once, and not kept. */
  state: 'starting' | 'running' | 'failed' | 'stopped';
  /** How often the plugin was started again after a crash. */
  restarts: number;
  message?: string;
  /** In milliseconds. */
  updatedAt: number;
}

/** What the author of a plugin was allowed at the last review. */
export interface DevelopmentApproval {
  permissions: readonly string[];
  fs: PluginFsPolicy;
}

/** Runs plugins, each in a process of its own, and enters what they add in `#main/contributions`. */
export interface PluginRuntime {
  /**
   * Starts the plugin in a folder, in place of a run that there is. Without a list, it is granted all
   * that its manifest asks for. Done when its commands and tools are there.
   */
  loadFromPath(
    path: string,
    granted?: readonly string[],
    options?: { development?: boolean },
  ): Promise<PluginManifest>;
  /** Ends a plugin, also one that waits for its next start after a crash. Never fails. */
  unload(pluginId: string): Promise<void>;
  /** The current run of a plugin. */
  find(pluginId: string): PluginRun | undefined;
  runs(): readonly PluginRun[];

  /** Loads a plugin under development again whenever its files change. */
  watchDevPlugin(pluginId: string): void;
  /** What a watched plugin may use without a new review; null when it is not watched. */
  devApproval(pluginId: string): DevelopmentApproval | null;

  serviceStates(): readonly PluginServiceState[];
  /** Cancels what the tools of plugins do for a session. */
  cancelSessionTools(sessionId: string, reason: string): void;
  /** Ends all plugins, within three seconds. */
  disposeAll(): Promise<void>;
}

export interface PluginRuntimeOptions {
  processes: UtilityProcesses;
  /** The program that runs a plugin. */
  hostEntry: string;
  dataDir: string;
  contributions: Contributions;
  /** What plugins can ask for, by name. */
  api: Readonly<Record<HostApiName, Handler>>;
  /**
   * Each enters one kind of what manifests declare, in this order, once the plugin's load hook is
   * done. An entry that can't be taken is skipped and logged; the plugin runs without it.
   */
  declared: readonly ((run: PluginRun) => Promise<void> | void)[];
  audit(entry: PluginAuditEntry): void;
  onCrash(crash: PluginCrash): void;
  /** The run is over, and all that it had added is gone. Its pages have to go, too. */
  onEnded(run: PluginRun): void;
  onServiceChange(state: PluginServiceState): void;
  /** A changed plugin under development was loaded again, or could not be. */
  onReloaded(outcome: { pluginId: string; name: string; ok: boolean; message?: string }): void;
}
