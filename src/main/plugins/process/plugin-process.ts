import { sep } from 'node:path';
import type { UtilityProcess } from '#platform';
import { CodedError } from '#shared/errors';
import type {
  BusMessage,
  PluginEvent,
  PluginFsPolicy,
  PluginHostCalls,
  PluginManifest,
} from '#shared/plugins';
import type { Gate } from '../api/gate.ts';
import type { PluginToolInvocations } from '../api/invocations.ts';
import { type Channel, createChannel } from './channel.ts';
import { describeExit } from './exit-code.ts';
import type { LoadedPlugin, PluginIdentity, ToolSession } from './loaded-plugin.ts';
import type { LogLine } from './log-lines.ts';

export interface ProcessEnd {
  code: number | null;
  /** Why it was ended, if it was. */
  reason: string | undefined;
  wasRunning: boolean;
}

export interface PluginProcessOptions {
  process: UtilityProcess;
  dispatchHostCall: Gate;
  invocations: PluginToolInvocations;
  log(run: LoadedPlugin, line: LogLine): void;
  /** The process has ended by itself, or was ended because it was of no more use. */
  onCrash(run: PluginProcess, end: ProcessEnd): void;
}

/** The run of a plugin, and what the runtime alone may do with it. */
export class PluginProcess implements LoadedPlugin {
  readonly id: string;
  readonly manifest: PluginManifest;
  readonly path: string;
  readonly dataDir: string;
  readonly development: boolean;
  readonly permissions: ReadonlySet<string>;
  readonly fsPolicy: PluginFsPolicy;
  readonly ended: AbortSignal;
  readonly #end = new AbortController();
  readonly #process: UtilityProcess;
  readonly #channel: Channel;
  readonly #invocations: PluginToolInvocations;
  #state: LoadedPlugin['state'] = 'starting';

  constructor(identity: PluginIdentity, options: PluginProcessOptions) {
    const { manifest } = identity;
    this.id = manifest.id;
    this.manifest = manifest;
    this.path = identity.path;
    this.dataDir = identity.dataDir;
    this.development = identity.development;
    this.permissions = identity.permissions;
    this.fsPolicy = identity.fsPolicy;
    this.ended = this.#end.signal;
    this.#invocations = options.invocations;
    this.#process = options.process;

    let reason: string | undefined;
    this.#channel = createChannel({
      process: options.process,
      pluginId: manifest.id,
      answer: (call) => options.dispatchHostCall(this, call),
      // The log hides paths, and the lines in them, which the plugin's author looks for.
      log: ({ message, ...line }) =>
        options.log(this, { ...line, message: message.replaceAll(identity.path + sep, '') }),
      onLost: (lost) => {
        reason ??= lost;
        this.#process.kill();
      },
    });
    this.#process.onExit((code) => {
      if (this.#state === 'ending' || this.#state === 'gone') return;
      const wasRunning = this.#state === 'running';
      const why = reason ?? this.#process.misuse;
      const message = `plugin host process exited: ${this.id} (${why ?? describeExit(code).label})`;
      this.finish('Plugin host process exited', new CodedError('PLUGIN_CRASHED', message));
      options.onCrash(this, { code, reason: why, wasRunning });
    });
  }

  get state(): LoadedPlugin['state'] {
    return this.#state;
  }

  get unread(): number {
    return this.#process.unread;
  }

  get isBehind(): boolean {
    return this.#process.isBehind;
  }

  /** Has the plugin run its load hook. */
  async load(timeoutMs?: number): Promise<void> {
    const { manifest, path } = this;
    const { id: pluginId, main } = manifest;
    await this.#channel.sendToChild(
      { t: 'init', pluginId, pluginPath: path, main, manifest },
      { timeoutMs },
    );
  }

  /** All that it brings is there. */
  noteStarted(): void {
    if (this.#state === 'starting') this.#state = 'running';
  }

  /** From now on, its exit is no crash. */
  beginEnd(reason: string): void {
    if (this.#state === 'gone') return;
    this.#state = 'ending';
    this.#invocations.cancelOwner(this, reason);
  }

  /** Lets the plugin tidy up, for as long as that may take. Never fails. */
  async unload(timeoutMs?: number): Promise<void> {
    const question = { t: 'call', method: 'lifecycle.unload', payload: {} } as const;
    await this.#channel.sendToChild(question, { timeoutMs }).catch(() => {});
  }

  /** Ends the process and all that waits for it or was made for it. */
  finish(
    reason: string,
    error: Error = new CodedError('PLUGIN_UNLOADED', `plugin unloaded: ${this.id}`),
  ): void {
    if (this.#state === 'gone') return;
    this.#state = 'gone';
    this.#invocations.cancelOwner(this, reason);
    this.#channel.close(error);
    this.#process.kill();
    this.#end.abort(error);
  }

  ask<Method extends Exclude<keyof PluginHostCalls, 'tool.execute'>>(
    method: Method,
    payload: PluginHostCalls[Method]['payload'],
  ): Promise<PluginHostCalls[Method]['answer']> {
    const question = { t: 'call', method, payload } as Parameters<Channel['sendToChild']>[0];
    // The answer is the plugin's: who asks for more than its being there checks it.
    return this.#channel.sendToChild(question) as Promise<PluginHostCalls[Method]['answer']>;
  }

  runTool(
    name: string,
    args: unknown,
    session: ToolSession,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const { sessionId, turnId } = session;
    const call = { run: this, toolName: name, sessionId, turnId };
    return this.#invocations.during(call, signal, (invocation) =>
      this.#channel.sendToChild(
        {
          t: 'call',
          method: 'tool.execute',
          payload: { name, args, ...session },
          invocationId: invocation.id,
        },
        { signal: invocation.signal },
      ),
    );
  }

  tell(event: PluginEvent, ...args: unknown[]): void {
    this.#channel.tell({ t: 'event', event, args });
  }

  deliver(subscriptionId: string, message: BusMessage): void {
    this.#channel.tell({ t: 'event', event: 'bus.message', subscriptionId, message });
  }
}
