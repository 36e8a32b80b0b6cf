/*
 * Matches answers to requests over a pair of streams. A request files its callbacks under a fresh
 * id and is written out; each incoming line then settles such an entry, is answered through the
 * options, or is passed on as a notification. The first end or error of a stream closes the
 * connection: what still waits is rejected, and later writes are dropped.
 */
import { randomUUID } from 'node:crypto';
import type { Readable, Writable } from 'node:stream';
import { CodedError, rpcErrorFromWire, rpcErrorToWire } from '#shared/errors';
import { readNdjsonLines } from '#shared/rpc';
import { type JsonRecord, record } from '#shared/values';

export interface ConnectionOptions {
  input: Readable;
  output: Writable;
  /** Answers a request of the other side; what it throws becomes the error of the answer. */
  answer(method: string, params: JsonRecord): unknown;
  notified(method: string, params: JsonRecord): void;
  /** Told once: nobody listens any more. */
  closed(reason?: string): void;
}

export interface RequestOptions {
  timeoutMs: number;
  /** The message of the error when the answer does not come in time. */
  timeoutMessage: string;
  signal?: AbortSignal;
}

interface Pending {
  resolve(value: unknown): void;
  reject(error: unknown): void;
}

/** JSON-RPC 2.0 in both directions, one message a line. A line that makes no sense is answered or dropped. */
export class Connection {
  /**
   * Requests without an answer yet, by the id they were sent with.
   */
  private readonly pending = new Map<string, Pending>();
  private open = true;

  constructor(private readonly options: ConnectionOptions) {
    const { input, output } = options;
    readNdjsonLines(input, (line) => this.read(line), {
      onError: (error) => this.close(error.message),
    });
    input.on('end', () => this.close());
    input.on('close', () => this.close());
    input.on('error', (error) => this.close(error.message));
    output.on('error', (error) => this.close(error.message));
  }

  notify(method: string, params: unknown): void {
    this.write({ method, params });
  }

  /** Calls back once the other side has taken what was written, in the next turn of the loop at the earliest. */
  whenTaken(callback: () => void): void {
    const { output } = this.options;
    // A drain event follows only on a full buffer; with room left, waiting for one might never
    // call back.
    if (output.writableNeedDrain) output.once('drain', callback);
    else setImmediate(callback);
  }

  request(method: string, params: unknown, options: RequestOptions): Promise<unknown> {
    const { timeoutMs, timeoutMessage, signal } = options;
    return new Promise((resolve, reject) => {
      // Inside the executor a throw rejects the promise, here before a timer, listener or entry
      // exists.
      signal?.throwIfAborted();
      const id = randomUUID();
      // Answer, error, timeout, abort and closing all pass through here, so nothing of the request
      // stays behind. An answer that comes later finds no entry and is dropped.
      const settle = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', abort);
        this.pending.delete(id);
      };
      const fail = (error: unknown) => {
        settle();
        reject(error);
      };
      const abort = () => fail(signal?.reason);
      // Node turns a delay above 2^31-1 ms into 1 ms, so a huge or infinite limit would fail at
      // once without the cap.
      const timer = setTimeout(
        () => fail(new CodedError('TIMEOUT', timeoutMessage)),
        Math.min(timeoutMs, 2 ** 31 - 1),
      );
      signal?.addEventListener('abort', abort, { once: true });
      this.pending.set(id, {
        resolve: (value) => {
          settle();
          resolve(value);
        },
        reject: fail,
      });
      this.write({ id, method, params });
    });
  }

  private write(message: object): void {
    // JSON escapes line breaks within strings, which keeps each message on one line.
    if (this.open) this.options.output.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }

  private read(line: string): void {
    if (!line.trim()) return;
    let message: JsonRecord | undefined;
    try {
      message = record(JSON.parse(line));
    } catch {
      this.write({ id: null, error: { code: -32700, message: 'Parse error' } });
      return;
    }
    const { id, method, params } = message ?? {};
    if (typeof method === 'string') {
      // Only a missing or null id makes a notification; an id of 0 is still a request.
      if (id === undefined || id === null) this.options.notified(method, record(params) ?? {});
      else void this.respond(id, method, record(params) ?? {});
    } else if (typeof id === 'string' && message) {
      const waiting = this.pending.get(id);
      // The presence of the key decides, not its value.
      if ('error' in message) waiting?.reject(rpcErrorFromWire(message.error));
      else waiting?.resolve(message.result);
    } else if (id !== undefined && id !== null) {
      // Own ids are strings, so a message without a method but with, say, the id 7 cannot be an
      // answer to this side.
      this.write({ id, error: { code: -32600, message: 'Invalid request' } });
    }
  }

  /**
   * Requests are not queued: a quick one may be answered before a slow one that came earlier.
   */
  private async respond(id: unknown, method: string, params: JsonRecord): Promise<void> {
    try {
      const result = await this.options.answer(method, params);
      // An undefined result would vanish from the JSON and leave an answer without a result.
      this.write({ id, result: result ?? null });
    } catch (error) {
      this.write({ id, error: rpcErrorToWire(error) });
    }
  }

  private close(reason?: string): void {
    if (!this.open) return;
    // Set before anything is rejected or told, because end, close and error may follow one another
    // and only the first may count.
    this.open = false;
    // Goes over a copy, as each reject takes its own entry out of the map.
    for (const { reject } of [...this.pending.values()]) {
      reject(new CodedError('HOST_UNAVAILABLE', reason ?? 'The desktop is gone'));
    }
    this.options.closed(reason);
  }
}
