import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { extname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { endWithUs } from '#main/core';
import { PROTOCOL_VERSION } from '#shared/app';
import { CodedError, stableCode } from '#shared/errors';
import type { HostClient, HostMethods, HostNotifications } from '#shared/host';
import { stripProxyEnv } from '#shared/network';
import {
  type Call,
  MAX_HOST_STDIN_LINE_BYTES,
  type NotificationHandler,
  rpcTimeoutMs,
} from '#shared/rpc';
import { type ChildExitInfo, type Launch, RpcChild } from './rpc-child.ts';

/** The waits before the second and each further attempt of a call that found host-core busy. */
const HOST_OVERLOAD_RETRY_DELAYS_MS = [50, 100, 200, 400];

/** How long host-core may take to go when its input ends. */
const HOST_DISPOSE_GRACE_MS = 3000;

const STDERR_TAIL_LENGTH = 4000;

export interface HostProcessOptions {
  binaryPath: string;
  dataDir: string;
  /** Variables on top of this process's own. */
  env?: Record<string, string>;
  /** Multiplies the time in which it has to answer: a large store may take long to open. */
  patience?(): number;
  onStderr(text: string): void;
  /** Finds the cause of a lost host-core in what it last wrote; nothing when it tells none. */
  diagnoseFailure?(failure: { lastStderr: string; message: string }): Error | null;
}

/** Has host-core renew its damaged store; done when it has ended. */
export async function renewHostStore(
  options: Pick<HostProcessOptions, 'binaryPath' | 'dataDir'>,
): Promise<void> {
  const { command, args, env } = launchOf(options);
  const renewal = promisify(execFile)(command, [...args, '--renew-store'], { env });
  // A renewal ends with the application: the next one would open the store under it.
  endWithUs(renewal.child);
  // One that does not know the argument serves until its input ends.
  renewal.child.stdin?.end();
  await renewal;
}

/** A script is run by this process's own Node.js, so that a development build runs anywhere. */
function launchOf({
  binaryPath,
  dataDir,
  env,
}: Pick<HostProcessOptions, 'binaryPath' | 'dataDir' | 'env'>): Launch {
  const isScript = ['.js', '.mjs', '.cjs'].includes(extname(binaryPath));
  return {
    command: isScript ? process.execPath : binaryPath,
    args: isScript ? [binaryPath] : [],
    env: { ...stripProxyEnv(process.env), WEXA_DESKTOP_DATA_DIR: dataDir, ...env },
  };
}

const isHostOverloaded = (error: unknown) => stableCode(error) === 'HOST_OVERLOADED';

/** One running host-core, which keeps every durable record. A restart makes another client. */
export class HostProcess implements HostClient {
  readonly binaryPath: string;
  /** Tells one host-core from the next in the log. */
  readonly generation = randomUUID();
  readonly call: Call<HostMethods>;
  readonly #rpc: RpcChild;

  constructor(options: HostProcessOptions) {
    this.binaryPath = options.binaryPath;
    this.call = this.relay.bind(this) as Call<HostMethods>;

    let lastStderr = '';
    /** What host-core itself has said of its end. */
    const lastWords = () => /(?:^|\n)error: (.+)\s*$/.exec(lastStderr)?.[1];
    const unavailable = (message: string) =>
      options.diagnoseFailure?.({ lastStderr, message }) ??
      new CodedError('HOST_UNAVAILABLE', message);

    this.#rpc = new RpcChild({
      launch: launchOf(options),
      name: 'host',
      program: 'host-process',
      healthMethod: 'app.health',
      patience: options.patience,
      onStderr(text) {
        lastStderr = (lastStderr + text).slice(-STDERR_TAIL_LENGTH);
        options.onStderr(text);
      },
      // Host-core asks nothing, so whatever has an id is an answer.
      onMessage: (message) => {
        const { id, method, params } = message;
        if (id !== undefined && id !== null) this.#rpc.settle(message);
        else if (typeof method === 'string') this.#rpc.notify(method, params);
      },
      admit: (method, line) => {
        if (!this.isAvailable()) throw unavailable(`host RPC unavailable: ${method}`);
        if (Buffer.byteLength(line) > MAX_HOST_STDIN_LINE_BYTES) {
          const error = new CodedError('LIMIT_EXCEEDED', 'request line exceeds 64 MiB');
          error.code = 1002;
          throw error;
        }
      },
      failures: {
        closed: () => unavailable('host-core is unavailable'),
        exited: () => unavailable(lastWords() ?? 'host-core exited'),
        process: ({ message }) => unavailable(`host-core process error: ${message}`),
        framing: ({ message }) => unavailable(`host stdout framing failed: ${message}`),
        write: (error) =>
          unavailable(`host RPC write failed: ${error?.message ?? 'the input is closed'}`),
        disposed: () => unavailable('host-core disposed'),
      },
    });
  }

  isAvailable(): boolean {
    return !this.#rpc.closed && this.#rpc.running;
  }

  /** When it last said anything, on the clock of `performance`. */
  lastHeardAt(): number {
    return this.#rpc.lastHeardAt;
  }

  /** True when it was ended because it did not answer. */
  hasHung(): boolean {
    return this.#rpc.hasHung;
  }

  /** `call` for a method that is known by its name only. */
  async relay(method: string, params: unknown = {}, timeoutMs?: number): Promise<unknown> {
    const timeout = timeoutMs ?? rpcTimeoutMs(method, params);
    for (const delay of HOST_OVERLOAD_RETRY_DELAYS_MS) {
      try {
        return await this.#rpc.call(method, params, timeout);
      } catch (error) {
        if (!isHostOverloaded(error)) throw error;
        await wait(delay);
      }
    }
    return this.#rpc.call(method, params, timeout);
  }

  async handshake(): Promise<void> {
    await this.call('app.handshake', { protocolVersion: PROTOCOL_VERSION });
  }

  onNotification(handler: NotificationHandler<HostNotifications>): () => void {
    return this.#rpc.onNotification(handler as (method: string, params: unknown) => void);
  }

  onExit(handler: (exit: ChildExitInfo) => void): () => void {
    return this.#rpc.onExit(handler);
  }

  /** Ends a host-core that hangs. Its exit counts as a crash, so it is started again. */
  killForRestart(): void {
    this.#rpc.killForRestart();
  }

  /** Ends host-core: it goes when its input ends, or is made to. */
  dispose(): Promise<void> {
    return this.#rpc.dispose(HOST_DISPOSE_GRACE_MS);
  }
}
