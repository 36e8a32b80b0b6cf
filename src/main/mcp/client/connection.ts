import { type JsonRecord, record, stringOf, trimmed } from '#shared/values';
import { callAborted } from './abort.ts';
import { type McpTransport, type McpTransportHandlers, mcpError } from './transport.ts';

interface Waiting {
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

export type CreateTransport = (
  handlers: McpTransportHandlers,
) => McpTransport | Promise<McpTransport>;

const METHOD_NOT_SUPPORTED = -32601;
/** Most requests of a server that are refused at the same time. Further ones get no answer. */
const MAX_REFUSALS = 100;

/**
 * One session with a server: matches its answers to what was asked. A new session is a new object.
 */
export class McpConnection {
  readonly #waiting = new Map<number, Waiting>();
  /** Refusals that are on their way to the server. */
  #refusals = 0;
  #transport: McpTransport | undefined;
  #nextId = 1;
  #isOpen = true;
  /** For what is sent beside requests. */
  readonly #timeoutMs: number;

  constructor(timeoutMs: number) {
    this.#timeoutMs = timeoutMs;
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  async open(createTransport: CreateTransport): Promise<void> {
    const transport = await createTransport({
      onMessage: (message) => this.#receive(message),
      onClose: (reason) => this.#end(mcpError('UNAVAILABLE', reason)),
    });
    this.#transport = transport;
    if (!this.#isOpen) await transport.close();
  }

  /**
   * Fails by the answer, the limit, the signal or the end of the session, whichever comes first.
   */
  async request(
    method: string,
    params: JsonRecord,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const transport = this.#transport;
    if (!transport || !this.#isOpen) throw mcpError('UNAVAILABLE', 'mcp server is not connected');
    if (signal?.aborted) throw callAborted();
    const id = this.#nextId++;
    const ending = new AbortController();
    let limit: NodeJS.Timeout | undefined;
    let cancel = () => {};
    try {
      return await new Promise<unknown>((resolve, reject) => {
        this.#waiting.set(id, { resolve, reject });
        limit = setTimeout(() => {
          reject(mcpError('TIMEOUT', `mcp ${method} timed out after ${timeoutMs}ms`));
          ending.abort();
        }, timeoutMs);
        cancel = () => {
          reject(callAborted());
          ending.abort();
          this.#tell({
            method: 'notifications/cancelled',
            params: { requestId: id, reason: 'cancelled' },
          });
        };
        signal?.addEventListener('abort', cancel);
        // The transport's own limit is the longer one, so that the failure is told in the words
        // above.
        transport
          .send({ jsonrpc: '2.0', id, method, params }, timeoutMs + this.#timeoutMs, ending.signal)
          .catch(reject);
      });
    } finally {
      this.#waiting.delete(id);
      clearTimeout(limit);
      signal?.removeEventListener('abort', cancel);
    }
  }

  async notify(method: string): Promise<void> {
    await this.#transport?.send({ jsonrpc: '2.0', method }, this.#timeoutMs);
  }

  /** Fails what is still waited for. Settles when the server has ended; never fails. */
  async close(reason = 'mcp session closed'): Promise<void> {
    this.#end(mcpError('UNAVAILABLE', reason));
    await this.#transport?.close();
  }

  /** Sends a notification. Its failure is not reported. */
  async #tell(message: JsonRecord): Promise<void> {
    await this.#transport?.send({ jsonrpc: '2.0', ...message }, this.#timeoutMs).catch(() => {});
  }

  /** Answers a request of the server. */
  async #refuse(id: unknown): Promise<void> {
    if (this.#refusals >= MAX_REFUSALS) return;
    this.#refusals += 1;
    await this.#tell({
      id,
      error: { code: METHOD_NOT_SUPPORTED, message: 'method not supported' },
    });
    this.#refusals -= 1;
  }

  #receive(value: unknown): void {
    const message = record(value);
    if (!message) return;
    const { id, method, error, result } = message;
    if (id !== undefined && id !== null && typeof method === 'string' && method !== '') {
      void this.#refuse(id);
      return;
    }
    // Second and late answers are ignored.
    const waiting = typeof id === 'number' ? this.#waiting.get(id) : undefined;
    if (!waiting) return;
    const failure = record(error);
    const text = trimmed(failure?.message) ?? `mcp error ${stringOf(failure?.code)}`.trim();
    if (error === undefined || error === null) waiting.resolve(result ?? null);
    else waiting.reject(mcpError('MCP_ERROR', text));
  }

  #end(error: unknown): void {
    this.#isOpen = false;
    for (const { reject } of this.#waiting.values()) reject(error);
  }
}
