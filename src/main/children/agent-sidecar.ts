import { CodedError, rpcErrorToWire } from '#shared/errors';
import {
  type Call,
  MAX_NDJSON_FRAME_BYTES,
  type NotificationHandler,
  rpcTimeoutMs,
} from '#shared/rpc';
import type { SidecarMethods, SidecarNotifications } from '#shared/sidecar';
import { type JsonRecord, record } from '#shared/values';
import { HostProxy } from './host-proxy.ts';
import { type ChildExitInfo, type Launch, RpcChild } from './rpc-child.ts';

/** How long the sidecar may take to go when it is told to. */
const SIDECAR_DISPOSE_GRACE_MS = 2000;
const SIDECAR_STDERR_TAIL_LINES = 40;

export interface SidecarExitInfo extends ChildExitInfo {
  /** The last lines of its error output, blank ones left out. */
  stderrTail: string[];
}

export interface AgentSidecarOptions {
  launch: Launch;
  /** Whether somebody waits for what the agent says. */
  isAwaited?(): boolean;
  onStderr(text: string): void;
}

const lineOf = (message: JsonRecord) => `${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`;

/** One running agent sidecar: calls it, and answers what it asks. A restart makes another client. */
export class AgentSidecar extends HostProxy {
  readonly call: Call<SidecarMethods>;
  readonly #rpc: RpcChild;
  #stderrTail: string[] = [];

  constructor({ launch, isAwaited, onStderr }: AgentSidecarOptions) {
    super((method, params) => {
      this.#rpc.write(lineOf({ method: 'host.notification', params: { method, params } }));
    });
    this.call = ((method: string, params: unknown = {}, timeoutMs?: number) =>
      this.#rpc.call(
        method,
        params,
        timeoutMs ?? rpcTimeoutMs(method, params),
      )) as Call<SidecarMethods>;
    this.#rpc = new RpcChild({
      launch,
      name: 'sidecar',
      program: 'agent-sidecar',
      healthMethod: 'sidecar.health',
      isAwaited,
      onStderr: (text) => {
        const lines = text.split(/\r?\n/).filter((line) => line.trim());
        this.#stderrTail = [...this.#stderrTail, ...lines].slice(-SIDECAR_STDERR_TAIL_LINES);
        onStderr(text);
      },
      onMessage: (message) => this.#read(message),
      onClose: () => this.closeProxy(),
      // A line that the sidecar cannot read would end it, with the turns of all sessions.
      admit: (_method, line) => {
        if (Buffer.byteLength(line) <= MAX_NDJSON_FRAME_BYTES) return;
        const message = 'The request exceeds 128 MiB. Send fewer or smaller images.';
        throw new CodedError('LIMIT_EXCEEDED', message);
      },
      failures: {
        closed: () => new Error('agent sidecar is unavailable'),
        exited: () => new Error('agent sidecar exited'),
        process: (error) => error,
        framing: ({ message }) => new Error(`sidecar stdout framing failed: ${message}`),
        write: (error) => error ?? new Error('agent sidecar stdin is unavailable'),
        disposed: () => new Error('agent sidecar disposed'),
      },
    });
  }

  /** When it last said anything, on the clock of `performance`. */
  lastHeardAt(): number {
    return this.#rpc.lastHeardAt;
  }

  onNotification(handler: NotificationHandler<SidecarNotifications>): () => void {
    return this.#rpc.onNotification(handler as (method: string, params: unknown) => void);
  }

  /** Told of a crash only; a sidecar that was disposed goes without a word. */
  onExit(handler: (exit: SidecarExitInfo) => void): () => void {
    return this.#rpc.onExit((exit) => {
      if (!exit.intentional) handler({ ...exit, stderrTail: [...this.#stderrTail] });
    });
  }

  /** Ends a sidecar that hangs. Its exit counts as a crash, so it is started again. */
  killForRestart(): void {
    this.#rpc.killForRestart();
  }

  /** Ends the sidecar: it goes when it is told to, or is made to. */
  dispose(): Promise<void> {
    return this.#rpc.dispose(SIDECAR_DISPOSE_GRACE_MS, 'SIGTERM');
  }

  #read(message: JsonRecord): void {
    const { id, method, params } = message;
    const hasId = id !== undefined && id !== null;
    if (method === 'host.proxy' && hasId) void this.#answer(id, record(params) ?? {});
    else if (typeof method === 'string') this.#rpc.notify(method, params);
    else if (hasId) this.#rpc.settle(message);
  }

  async #answer(id: unknown, { method, params }: JsonRecord): Promise<void> {
    let line: string;
    try {
      const result = await this.answer(String(method), record(params) ?? {});
      line = lineOf({ id, result: result ?? null });
    } catch (error) {
      line = lineOf({ id, error: rpcErrorToWire(error) });
    }
    this.#rpc.write(line);
  }
}
