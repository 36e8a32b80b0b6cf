import type {
  BusMessage,
  PluginEvent,
  PluginFsPolicy,
  PluginHostCalls,
  PluginManifest,
} from '#shared/plugins';

/** The context of a tool's call, beside the arguments. */
export type ToolSession = Omit<PluginHostCalls['tool.execute']['payload'], 'name' | 'args'>;

/** How a plugin's process ended that nobody had asked to. */
export interface PluginCrash {
  pluginId: string;
  name: string;
  /** Null when a signal ended it, as it does when the memory is used up. */
  exitCode: number | null;
  exitCodeHex?: string;
  /** Why the application has ended it, in the words of its log. */
  reason?: string;
}

/** A plugin that runs, its folders and its rights. */
export interface PluginIdentity {
  readonly manifest: PluginManifest;
  /** The plugin's folder, free of links. */
  readonly path: string;
  /** The plugin's own files. They stay when it is removed, and are there if it comes back. */
  readonly dataDir: string;
  readonly development: boolean;
  /** The permissions that the manifest asks for and the user has allowed, by the names of today. */
  readonly permissions: ReadonlySet<string>;
  /** The manifest's rules for files. */
  readonly fsPolicy: PluginFsPolicy;
}

/**
 * A plugin that is loaded: one run of it. A reload makes a new one; late news of the old one finds
 * nobody.
 */
export interface LoadedPlugin extends PluginIdentity {
  readonly id: string;
  readonly state: 'starting' | 'running' | 'ending' | 'gone';
  /** What the plugin was sent and waits in memory, since it is busy. In bytes. */
  readonly unread: number;
  /** The plugin does not keep up with what it is sent. */
  readonly isBehind: boolean;
  /** Aborted when the run ends, however it does: what was made for the run ends with this. */
  readonly ended: AbortSignal;
  /** Asks the plugin's process, and waits as long as the table of methods says. */
  ask<Method extends Exclude<keyof PluginHostCalls, 'tool.execute'>>(
    method: Method,
    payload: PluginHostCalls[Method]['payload'],
  ): Promise<PluginHostCalls[Method]['answer']>;
  /**
   * Runs one of the plugin's tools for the agent. Whatever its code asks for meanwhile is asked on
   * behalf of this call, and fails as soon as the call is over.
   */
  runTool(
    name: string,
    args: unknown,
    session: ToolSession,
    signal?: AbortSignal,
  ): Promise<unknown>;
  /** Tells the plugin's listeners of an event. Lost on a process that does not keep up. */
  tell(event: PluginEvent, ...args: unknown[]): void;
  /** Hands the plugin what came for one of its subscriptions; lost in the same way. */
  deliver(subscriptionId: string, message: BusMessage): void;
}
