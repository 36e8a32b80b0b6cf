import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { inTime } from '#main/core';
import { rpcErrorFromWire } from '#shared/errors';
import { type NdjsonFrameError, type RpcRequest, readNdjsonLines } from '#shared/rpc';
import { type JsonRecord, record } from '#shared/values';
import { SilenceWatch } from './silence-watch.ts';

/** How a program is started; its environment is that of this process unless one is given. */
export interface Launch {
  command: string;
  args: string[];
  env?: NodeJS.ProcessEnv;
  cwd?: string;
}

/** How a child ended. Code and signal are null for one that never ran. */
export interface ChildExitInfo {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** True when the client was disposed before. */
  intentional: boolean;
}

export interface RpcChildOptions {
  launch: Launch;
  /** Names the child in time-outs and in what is added to its error output. */
  name: string;
  /** Names its program in the warning about a line that is no JSON. */
  program: string;
  /** Asks the child whether it still answers. */
  healthMethod: string;
  /** Whether somebody waits for what the child says unasked. */
  isAwaited?(): boolean;
  /** Multiplies the time in which the child has to give a sign of life. */
  patience?(): number;
  /** The child's error output, with the reason when the transport is given up. */
  onStderr(text: string): void;
  /** Every message of the child. One that answers a call belongs to `settle`. */
  onMessage(message: JsonRecord): void;
  /** Called once, when no more messages will pass. */
  onClose?(): void;
  /** Throws when a request must not be sent. */
  admit?(method: string, line: string): void;
  /** Errors for calls whose transport closes under them, or was closed before. */
  failures: {
    closed(): Error;
    exited(): Error;
    process(error: Error): Error;
    framing(error: NdjsonFrameError): Error;
    /** Without an error the child's input was closed already. */
    write(error?: Error): Error;
    disposed(): Error;
  };
}

interface PendingCall {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

type MessageHandler = (method: string, params: unknown) => void;
type ExitHandler = (exit: ChildExitInfo) => void;

/** How long a child may take to go when it is killed. */
const FORCE_KILL_GRACE_MS = 1000;
/** How long the last words of a child that has exited may take to arrive. */
const LAST_WORDS_MS = 250;

/** Calls every handler. What one of them throws is left to the process's own error handler. */
function announce<Args extends unknown[]>(handlers: Set<(...args: Args) => void>, ...args: Args) {
  for (const handler of handlers) {
    try {
      handler(...args);
    } catch (error) {
      queueMicrotask(() => {
        throw error;
      });
    }
  }
}

/**
 * A child process that speaks JSON-RPC on its standard streams, one message a line. It is started
 * at once, and only once. When the transport breaks, the waiting calls fail and the child is
 * killed; its exit is reported when it is gone, so that nobody starts another beside it.
 */
export class RpcChild {
  readonly #options: RpcChildOptions;
  readonly #child: ChildProcess;
  readonly #reader: { close(): void } | undefined;
  readonly #silenceWatch: SilenceWatch;
  readonly #pending = new Map<string, PendingCall>();
  readonly #messageHandlers = new Set<MessageHandler>();
  readonly #exitHandlers = new Set<ExitHandler>();
  readonly #gone: Promise<true>;
  #reportGone: (() => void) | undefined;
  #closed = false;
  #disposal: Promise<void> | undefined;
  #lastHeardAt = performance.now();
  #hasHung = false;

  constructor(options: RpcChildOptions) {
    this.#options = options;
    this.#gone = new Promise((resolve) => {
      this.#reportGone = () => resolve(true);
    });

    const { command, args, env, cwd } = options.launch;
    const child: ChildProcess = spawn(command, args, { env, cwd, windowsHide: true });
    this.#child = child;
    child.on('error', (error) => this.#processFailed(error));
    child.on('exit', (code, signal) => this.#exited(code, signal));
    // Without a free file handle there are no streams; the error follows.
    const { stdin, stdout, stderr } = child;
    stdin?.on('error', (error) => this.#writeFailed(error));
    stderr?.setEncoding('utf8');
    stderr?.on('data', options.onStderr);
    // A long line may be under way for longer than a child may be silent.
    stdout?.on('data', () => {
      this.#lastHeardAt = performance.now();
    });
    this.#reader = stdout
      ? readNdjsonLines(stdout, (line) => this.#read(line), {
          onError: (error) => this.#framingFailed(error),
        })
      : undefined;
    this.#silenceWatch = new SilenceWatch({
      lastHeardAt: () => this.#lastHeardAt,
      isAwaited: () => this.#pending.size > 0 || options.isAwaited?.() === true,
      ask: (timeoutMs) => this.call(options.healthMethod, {}, timeoutMs),
      patience: options.patience,
      onHang: () => {
        this.#hasHung = true;
        this.#note('the program does not answer, and is ended');
        this.#child.kill('SIGKILL');
      },
    });
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** False as soon as the process has ended or was told to. */
  get running(): boolean {
    const { exitCode, signalCode, killed } = this.#child;
    return exitCode === null && signalCode === null && !killed;
  }

  /** When the child last said anything, on the clock of `performance`. */
  get lastHeardAt(): number {
    return this.#lastHeardAt;
  }

  /** True for a child that was ended because it kept somebody waiting and did not answer. */
  get hasHung(): boolean {
    return this.#hasHung;
  }

  async call(method: string, params: unknown, timeoutMs: number): Promise<unknown> {
    const { name, admit, failures } = this.#options;
    if (this.#closed) throw failures.closed();
    const request: RpcRequest = { jsonrpc: '2.0', id: randomUUID(), method, params };
    const line = `${JSON.stringify(request)}\n`;
    admit?.(method, line);
    return new Promise((resolve, reject) => {
      const timer = setTimeout(
        () => this.#take(request.id)?.reject(new Error(`${name} RPC timeout: ${method}`)),
        timeoutMs,
      );
      this.#pending.set(request.id, { resolve, reject, timer });
      this.#silenceWatch.begin();
      this.write(line);
    });
  }

  /** Writes one line, which brings its newline. A failure breaks the transport. */
  write(line: string): void {
    if (this.#closed) return;
    const { stdin } = this.#child;
    if (stdin?.writable) stdin.write(line, (error) => error && this.#writeFailed(error));
    else this.#writeFailed();
  }

  /** Ends the call that a message answers. The answer to one that gave up is dropped. */
  settle({ id, result, error }: JsonRecord): void {
    const call = this.#take(String(id));
    if (error === undefined || error === null) call?.resolve(result);
    else call?.reject(rpcErrorFromWire(error));
  }

  /** Hands a notification to every handler, in the order in which they were added. */
  notify(method: string, params: unknown): void {
    announce(this.#messageHandlers, method, params);
  }

  onNotification(handler: MessageHandler): () => void {
    return this.#subscribe(this.#messageHandlers, handler);
  }

  /** The handler is called once. A transport that has closed takes no more handlers. */
  onExit(handler: ExitHandler): () => void {
    return this.#subscribe(this.#exitHandlers, handler);
  }

  /** Ends a child that hangs. Its exit counts as a crash, so it is started again. */
  killForRestart(): void {
    if (!this.#disposal) this.#child.kill('SIGKILL');
  }

  /** Ends the child for good: it goes when its input ends or the signal comes, or is made to. */
  dispose(graceMs: number, signal?: NodeJS.Signals): Promise<void> {
    this.#disposal ??= this.#end(graceMs, signal);
    return this.#disposal;
  }

  async #end(graceMs: number, signal: NodeJS.Signals | undefined): Promise<void> {
    this.#child.stdin?.end();
    this.#close(this.#options.failures.disposed());
    if (signal) this.#child.kill(signal);
    if (await inTime(this.#gone, graceMs)) return;
    this.#child.kill('SIGKILL');
    await inTime(this.#gone, FORCE_KILL_GRACE_MS);
  }

  #subscribe<Handler>(handlers: Set<Handler>, handler: Handler): () => void {
    if (this.#closed) return () => {};
    handlers.add(handler);
    return () => handlers.delete(handler);
  }

  #take(id: string): PendingCall | undefined {
    const call = this.#pending.get(id);
    this.#pending.delete(id);
    clearTimeout(call?.timer);
    return call;
  }

  #read(line: string): void {
    if (!line.trim()) return;
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch {
      const size = Buffer.byteLength(line);
      console.warn(`[RPC] Invalid ${this.#options.program} NDJSON frame (${size} bytes)`);
      return;
    }
    const fields = record(message);
    if (fields) this.#options.onMessage(fields);
  }

  #close(error: Error): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#silenceWatch.dispose();
    for (const id of this.#pending.keys()) this.#take(id)?.reject(error);
    this.#messageHandlers.clear();
    this.#reader?.close();
    this.#options.onClose?.();
  }

  #writeFailed(error?: Error): void {
    if (this.#closed) return;
    this.#close(this.#options.failures.write(error));
    this.#child.kill('SIGKILL');
  }

  #framingFailed(error: NdjsonFrameError): void {
    this.#close(this.#options.failures.framing(error));
    this.#note(error.message);
    this.#child.kill('SIGKILL');
  }

  /** The process could not be started, or could not be sent a signal. */
  #processFailed(error: Error): void {
    if (this.#child.pid === undefined) {
      this.#close(this.#options.failures.process(error));
      this.#report(null, null);
    } else if (this.#closed) this.#note(`termination failed: ${error.name}`);
    else {
      this.#close(this.#options.failures.process(error));
      this.#child.kill('SIGKILL');
    }
  }

  #note(text: string): void {
    this.#options.onStderr(`[${this.#options.name}-transport] ${text}\n`);
  }

  /**
   * The process has ended, but its last answers and the reason that it gave may still be on their
   * way. Programs that it has started can hold its streams open, hence the limit.
   */
  #exited(code: number | null, signal: NodeJS.Signals | null): void {
    const finish = () => {
      clearTimeout(timer);
      this.#close(this.#options.failures.exited());
      this.#report(code, signal);
    };
    const timer = setTimeout(finish, LAST_WORDS_MS);
    this.#child.once('close', finish);
  }

  #report(code: ChildExitInfo['code'], signal: ChildExitInfo['signal']): void {
    if (!this.#reportGone) return;
    this.#reportGone();
    this.#reportGone = undefined;
    this.#child.stderr?.off('data', this.#options.onStderr);
    announce(this.#exitHandlers, { code, signal, intentional: this.#disposal !== undefined });
    this.#exitHandlers.clear();
  }
}
