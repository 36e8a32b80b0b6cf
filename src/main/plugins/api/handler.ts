import type { Page } from '#platform';
import type { HostApiName, PluginPermission } from '#shared/plugins';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/** One call of a plugin's tool by the agent, as long as it runs. */
export interface PluginToolInvocation {
  readonly id: string;
  readonly run: LoadedPlugin;
  /** As the plugin has registered it. */
  readonly toolName: string;
  readonly sessionId?: string;
  readonly turnId?: string;
  /** Aborted when the tool is done, too. */
  readonly signal: AbortSignal;
}

/** The caller of a request. Made by the gate, never from what the plugin sends. */
export interface HostCall {
  readonly run: LoadedPlugin;
  /** Aborted when nobody waits for the answer any more: the tool was cancelled, or the run ended. */
  readonly signal: AbortSignal;
  /** The tool for which the plugin's code makes the call. */
  readonly tool?: PluginToolInvocation;
  /** The plugin's page that makes the call, in place of its code. */
  readonly page?: Page;
  /** Refuses the call without a second permission, which only some arguments need. */
  assertPermission(permission: PluginPermission): void;
  /** Writes to the log what was done: names, counts and codes, never contents or keys. */
  audit(entry: { ok: boolean; errorCode?: string; [fact: string]: unknown }): void;
}

/**
 * Does one thing that a plugin can ask for, and answers plain data. The gate has checked the
 * permission of the call's name; the arguments are whatever the plugin has sent. Refuses with a
 * `CodedError`, whose code and message the plugin reads.
 */
export type Handler = (call: HostCall, ...args: unknown[]) => unknown;

/** All names, or those of one or more families: `Handlers<'fs' | 'clipboard'>`. */
export type Handlers<Family extends string = string> = Record<
  Extract<HostApiName, `${Family}.${string}`>,
  Handler
>;
