import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';
import { CodedError } from '#shared/errors';
import type { Unsubscribe } from '../../contract/events.ts';

export type Command = keyof ProtocolMapping.Commands;
export type CommandParams<Name extends Command> = ProtocolMapping.Commands[Name]['paramsType'];
export type CommandResult<Name extends Command> = ProtocolMapping.Commands[Name]['returnType'];
export type ProtocolEvent = keyof ProtocolMapping.Events;
export type EventParams<Name extends ProtocolEvent> = ProtocolMapping.Events[Name][0];

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string };
}

interface Pending {
  method: string;
  session: ProtocolSession;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The browser, or the page that was spoken to, is gone. */
const gone = (method: string) => new CodedError('TARGET_GONE', `${method}: the target is gone`);

/** The debugging protocol over the browser's pipe: JSON texts that end in a zero byte. */
export class Connection {
  /** Speaks to the browser itself. */
  readonly browser: ProtocolSession;
  readonly #input: Writable;
  readonly #sessions = new Map<string, ProtocolSession>();
  readonly #pending = new Map<number, Pending>();
  #lastId = 0;
  #parts: Buffer[] = [];
  #closed = false;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    this.browser = new ProtocolSession(this, undefined);
    output.on('data', (chunk: Buffer) => this.#read(chunk));
    output.on('close', () => this.close());
    // A broken pipe shows as the end of the output.
    output.on('error', () => {});
    input.on('error', () => {});
  }

  /** The session of an attached target. It ends when the target does. */
  session(id: string): ProtocolSession {
    let session = this.#sessions.get(id);
    if (!session) {
      session = new ProtocolSession(this, id);
      this.#sessions.set(id, session);
    }
    return session;
  }

  /** Fails all that is still waiting for an answer. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const id of [...this.#sessions.keys()]) this.#end(id);
    this.browser.end();
    this.#failPending(() => true);
  }

  request(session: ProtocolSession, method: string, params: unknown): Promise<unknown> {
    if (this.#closed || session.isEnded) return Promise.reject(gone(method));
    return new Promise((resolve, reject) => {
      const id = this.#write(session, method, params);
      this.#pending.set(id, { method, session, resolve, reject });
    });
  }

  post(session: ProtocolSession, method: string, params: unknown): void {
    if (!this.#closed && !session.isEnded) this.#write(session, method, params);
  }

  #write(session: ProtocolSession, method: string, params: unknown): number {
    this.#lastId += 1;
    const message = { id: this.#lastId, method, params, sessionId: session.id };
    this.#input.write(`${JSON.stringify(message)}\0`);
    return this.#lastId;
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      const text = this.#parts.length
        ? Buffer.concat([...this.#parts, last]).toString()
        : last.toString();
      this.#parts = [];
      start = end + 1;
      this.#receive(JSON.parse(text));
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start));
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const pending = this.#pending.get(message.id);
      if (!pending) return;
      this.#pending.delete(message.id);
      if (message.error) {
        const text = `${pending.method}: ${message.error.message}`;
        pending.reject(new CodedError('PROTOCOL_ERROR', text));
      } else pending.resolve(message.result);
      return;
    }
    if (message.method === undefined) return;
    const session =
      message.sessionId === undefined ? this.browser : this.#sessions.get(message.sessionId);
    if (message.method === 'Inspector.targetCrashed') {
      // The session goes on with the page's next process; what this one was asked is lost.
      this.#failPending((pending) => pending.session === session);
    }
    session?.receive(message.method, message.params);
    if (message.method === 'Target.detachedFromTarget') {
      this.#end((message.params as EventParams<'Target.detachedFromTarget'>).sessionId);
    }
  }

  #end(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    this.#sessions.delete(sessionId);
    session.end();
    this.#failPending((pending) => pending.session === session);
  }

  #failPending(matches: (pending: Pending) => boolean): void {
    for (const [id, pending] of this.#pending) {
      if (!matches(pending)) continue;
      this.#pending.delete(id);
      pending.reject(gone(pending.method));
    }
  }
}

/** The protocol as one target speaks it. */
export class ProtocolSession {
  readonly id: string | undefined;
  readonly #connection: Connection;
  readonly #listeners = new Map<string, Set<(params: never) => void>>();
  readonly #ended: Array<() => void> = [];
  #heardAll: ((method: string, params: unknown) => void) | undefined;
  isEnded = false;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  /** The session of another target that this one has told of. */
  other(id: string): ProtocolSession {
    return this.#connection.session(id);
  }

  /** Fails with the code "TARGET_GONE" when the target ends before it has answered. */
  send<Name extends Command>(
    method: Name,
    ...params: CommandParams<Name>
  ): Promise<CommandResult<Name>> {
    return this.#connection.request(this, method, params[0]) as Promise<CommandResult<Name>>;
  }

  /** For commands whose outcome nobody waits for. Commands are carried out in their order. */
  post<Name extends Command>(method: Name, ...params: CommandParams<Name>): void {
    this.#connection.post(this, method, params[0]);
  }

  on<Name extends ProtocolEvent>(
    method: Name,
    listener: (params: EventParams<Name>) => void,
  ): Unsubscribe {
    const listeners = this.#listeners.get(method) ?? new Set();
    this.#listeners.set(method, listeners);
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  /** A command that was not written here. */
  sendAny(method: string, params: unknown): Promise<unknown> {
    return this.#connection.request(this, method, params);
  }

  /** Hears every event of the session. */
  onAny(listener: (method: string, params: unknown) => void): void {
    this.#heardAll = listener;
  }

  onEnded(listener: () => void): void {
    if (this.isEnded) listener();
    else this.#ended.push(listener);
  }

  receive(method: string, params: unknown): void {
    for (const listener of this.#listeners.get(method) ?? []) listener(params as never);
    this.#heardAll?.(method, params);
  }

  end(): void {
    this.isEnded = true;
    for (const listener of this.#ended.splice(0)) listener();
  }
}
