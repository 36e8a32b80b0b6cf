import type { Readable, Writable } from 'node:stream';
import { CodedError, messageOf, rpcErrorToWire, stableCode } from '#shared/errors';
import type { HostNotifications } from '#shared/host';
import { MAX_HOST_STDIN_LINE_BYTES, MAX_NDJSON_FRAME_BYTES, readNdjsonLines } from '#shared/rpc';
import { record } from '#shared/values';
import type { GroupCommit, Outcome } from '../database/group-commit.ts';
import type { AnyHandlers } from './handlers.ts';

/** Tells the main process something unasked. */
export type Notify = <Name extends keyof HostNotifications>(
  method: Name,
  params: HostNotifications[Name],
) => void;

export interface ServerOptions {
  input: Readable;
  output: Writable;
  commit: GroupCommit;
  /** The main process gives up on a host-core that sends more than it reads in one line. */
  maxAnswerBytes?: number;
}

export interface ServedMethods {
  /** Requests that share a transaction with those that arrived beside them. */
  store: AnyHandlers;
  /** Requests that run on their own. */
  tasks: AnyHandlers;
  /** The error for a method without a handler. */
  missing(method: string): CodedError;
  /** A promise that the request has to wait for; nothing for most. Others go on meanwhile. */
  waitsFor?(method: string): Promise<void> | undefined;
  /** No request will follow, and all have begun: what still runs is to come to its end. */
  stop(): void;
}

interface Request {
  id: string | number;
  method: string;
  params: unknown;
}

/** Most requests that share one transaction, so that the first is not kept waiting. */
const GROUP_SIZE = 256;
/** After this time, a group is answered, and what is left of it waits for the next. */
const GROUP_MS = 50;

/** The rest of a line is the request's id. */
const MAX_ANSWER_BYTES = MAX_NDJSON_FRAME_BYTES - 1024;

/** Shortens an error without a code for the caller, and logs the whole. */
function foreseen(error: unknown, method: string): unknown {
  if (stableCode(error)) return error;
  console.error(`error: ${method}: ${error instanceof Error ? error.stack : error}`);
  return new CodedError('INTERNAL', messageOf(error));
}

const answerLine = (id: Request['id'] | null, outcome: Outcome<string>) =>
  'error' in outcome
    ? `${JSON.stringify({ jsonrpc: '2.0', id, error: rpcErrorToWire(outcome.error) })}\n`
    : `{"jsonrpc":"2.0","id":${JSON.stringify(id)},"result":${outcome.value}}\n`;

/**
 * Answers JSON-RPC lines. What a request changed is on disk before its answer leaves, and so is
 * all that a notification speaks of.
 */
export class LineServer {
  /** Settles when the input has ended and every request has its answer. */
  readonly finished: Promise<void>;

  private methods: ServedMethods | undefined;
  private readonly queue: Request[] = [];
  private readonly running = new Set<Promise<void>>();
  /** The notifications of a request that is not committed yet. */
  private held: string[] | undefined;
  /** Number of requests that wait for something before they join the queue. */
  private waiting = 0;
  private scheduled = false;
  private ended = false;
  private finish: () => void = () => {};

  constructor(private readonly options: ServerOptions) {
    this.finished = new Promise((resolve) => {
      this.finish = resolve;
    });
  }

  /** Starts reading. */
  serve(methods: ServedMethods): void {
    this.methods = methods;
    const { input } = this.options;
    const end = () => {
      this.ended = true;
      this.schedule();
    };
    readNdjsonLines(
      input,
      (line) => {
        const request = this.parse(line);
        if (request) this.admit(request);
        this.schedule();
      },
      {
        maxFrameBytes: MAX_HOST_STDIN_LINE_BYTES,
        onError: (error) => {
          console.error(`error: the request stream cannot be read on: ${error.message}`);
          end();
        },
      },
    );
    input.once('end', end);
    input.once('error', end);
  }

  readonly notify: Notify = (method, params) => {
    const line = `${JSON.stringify({ jsonrpc: '2.0', method, params })}\n`;
    if (this.held) this.held.push(line);
    else this.options.output.write(line);
  };

  private admit(request: Request): void {
    const obstacle = this.methods?.waitsFor?.(request.method);
    if (!obstacle) {
      this.queue.push(request);
      return;
    }
    this.waiting += 1;
    void obstacle.then(() => {
      this.waiting -= 1;
      this.queue.push(request);
      this.schedule();
    });
  }

  private parse(line: string): Request | undefined {
    if (!line.trim()) return undefined;
    const refuse = (id: Request['id'] | null, code: number, message: string) => {
      const error = Object.assign(new CodedError('INVALID_ARGUMENT', message), { code });
      this.options.output.write(answerLine(id, { error }));
      return undefined;
    };
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch (error) {
      return refuse(null, -32700, `not JSON: ${messageOf(error)}`);
    }
    const { id, method, params } = record(message) ?? {};
    if (typeof id !== 'string' && typeof id !== 'number') {
      return refuse(null, -32600, 'a request needs an id');
    }
    if (typeof method !== 'string') return refuse(id, -32600, 'a request needs a method');
    return { id, method, params };
  }

  /** Waits until all that has arrived by now is read, so that it goes to disk together. */
  private schedule() {
    if (this.scheduled) return;
    this.scheduled = true;
    setImmediate(() => {
      this.scheduled = false;
      this.work();
    });
  }

  private work() {
    if (!this.methods) return;
    const { store, tasks, missing, stop } = this.methods;
    const next = this.queue[0];
    if (!next) {
      if (!this.ended || this.waiting > 0) return;
      stop();
      void Promise.all(this.running).then(this.finish);
      return;
    }
    const other = this.queue
      .slice(0, GROUP_SIZE)
      .findIndex(({ method }) => !Object.hasOwn(store, method));
    const group = this.queue.splice(0, other < 0 ? GROUP_SIZE : other);
    if (group.length > 0) {
      this.runTogether(group, store);
    } else {
      this.queue.shift();
      if (Object.hasOwn(tasks, next.method)) this.runTask(next, tasks);
      else this.answer(next.id, { error: missing(next.method) });
    }
    this.schedule();
  }

  private answer(id: Request['id'], outcome: Outcome<string>) {
    this.options.output.write(answerLine(id, outcome));
  }

  /** The answer of a handler as JSON. Fails when the other side could not read it. */
  private serialised(result: unknown): string {
    const { maxAnswerBytes = MAX_ANSWER_BYTES } = this.options;
    const json = JSON.stringify(result ?? null);
    // A character has three bytes at most, so only the longest answers are looked through.
    if (json.length * 3 > maxAnswerBytes && Buffer.byteLength(json) > maxAnswerBytes) {
      throw new CodedError('LIMIT_EXCEEDED', 'the answer is too long');
    }
    return json;
  }

  private runTogether(group: Request[], handlers: AnyHandlers) {
    const deadline = performance.now() + GROUP_MS;
    const outcomes = this.options.commit(
      group.map(({ method, params }, index) => () => {
        if (index > 0 && performance.now() > deadline) return undefined;
        const told: string[] = [];
        this.held = told;
        try {
          return { told, value: this.serialised(handlers[method]?.(params)) };
        } finally {
          this.held = undefined;
        }
      }),
    );
    const late: Request[] = [];
    const lines = outcomes.map((outcome, index) => {
      const { id = null, method = '' } = group[index] ?? {};
      if ('error' in outcome) return answerLine(id, { error: foreseen(outcome.error, method) });
      if (!outcome.value) {
        late.push(...group.slice(index, index + 1));
        return '';
      }
      const { told, value } = outcome.value;
      return told.join('') + answerLine(id, { value });
    });
    this.queue.unshift(...late);
    this.options.output.write(lines.join(''));
  }

  private runTask({ id, method, params }: Request, handlers: AnyHandlers) {
    const run = async () => {
      try {
        this.answer(id, { value: this.serialised(await handlers[method]?.(params)) });
      } catch (error) {
        this.answer(id, { error: foreseen(error, method) });
      }
    };
    const running = run().finally(() => this.running.delete(running));
    this.running.add(running);
  }
}
