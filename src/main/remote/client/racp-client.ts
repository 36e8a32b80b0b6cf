/*
 * Speaks JSON-RPC with a remote host over a transport that can be replaced while the client lives
 * on. `connect` and the reconnect loop both go through `#open`, which hooks up a new transport and
 * makes the handshake. Requests wait in `#pending` under their id until an answer, a timeout or
 * the loss of the transport settles them. What comes in passes through `#receive`, which sorts
 * answers, requests of the host and events, and notes the place of durable events. `#state`
 * decides whether callers may send and whether a lost line is built up again.
 */
import { messageOf, stableCode } from '#shared/errors';
import {
  encodeFrame,
  errorFrame,
  errorFromObject,
  isDurableEventKind,
  isRequest,
  isResponse,
  JSON_RPC_CODES,
  parseFrame,
  RACP_PROTOCOL_VERSION,
  type RacpCursor,
  RacpError,
  type RacpEvent,
  type RacpMethods,
  type RacpNotifications,
  type RacpRequest,
  type RacpResponse,
} from '#shared/racp';
import { record } from '#shared/values';
import type { Log } from '../log.ts';
import type { RacpTransport } from './transport.ts';

type Method = keyof RacpMethods;
type Params<Name extends Method> = Parameters<RacpMethods[Name]>;
type Answer<Name extends Method> = ReturnType<RacpMethods[Name]>;

/** Asks something of a remote host. Fails with a `RacpError`. */
export type RacpAsk = <Name extends Method>(
  method: Name,
  ...params: Params<Name>
) => Promise<Answer<Name>>;

export type RacpClientState =
  'disconnected' | 'connecting' | 'connected' | 'reconnecting' | 'error';

export interface RacpClientOptions {
  /** Opens a new connection at every call. */
  transport(): Promise<RacpTransport>;
  /** The desktop's name and version, for the remote host. */
  client: { name: string; version: string };
  /**
   * Counts for each request by itself, the handshake included; 15 seconds without it.
   */
  requestTimeoutMs?: number;
  /** Without it, a connection that is lost stays lost until the next `connect`. */
  reconnect?: ReconnectOptions;
  onEvent?(event: RacpEvent): void;
  onSubscriptionClosed?(closed: RacpNotifications['events/closed']): void;
  /**
   * What it returns is awaited and sent back as the result, and what it throws goes back as an
   * error frame. Without it, the host is told that the method was not found.
   */
  onServerRequest?(method: string, params: unknown): unknown;
  /**
   * The error comes with 'error', and with 'disconnected' when a line was lost that is not built
   * up again.
   */
  onStateChange?(state: RacpClientState, error?: RacpError): void;
  /**
   * Called after the reconnect loop has succeeded, not after `connect`. The loop waits for it
   * before it ends.
   */
  onReconnected?(client: RacpClient): unknown;
  sleep?(ms: number): Promise<unknown>;
  log?: Log;
}

export interface ReconnectOptions {
  enabled: boolean;
  baseDelayMs?: number;
  maxDelayMs?: number;
  /**
   * Tries in a row that may fail before the state becomes 'error'; without it there is no limit.
   */
  maxAttempts?: number;
}

interface Pending {
  resolve(result: unknown): void;
  reject(error: RacpError): void;
  timer: NodeJS.Timeout;
}

const REQUEST_TIMEOUT_MS = 15_000;

const sleepUnheld = (ms: number) =>
  new Promise<void>((resolve) => {
    // Unreferenced, so that waiting for the next try doesn't keep the process alive.
    setTimeout(resolve, ms).unref();
  });

/**
 * Failures of the connection pass; what the remote host has refused says itself whether it does.
 */
function toRacpError(error: unknown, fallbackCode: string): RacpError {
  // Passes unchanged and so keeps its own word on whether a retry makes sense; other errors are
  // marked retriable here.
  if (error instanceof RacpError) return error;
  return new RacpError(stableCode(error) ?? fallbackCode, messageOf(error), { retriable: true });
}

/** One logical connection to a remote host, over transports that come and go. */
export class RacpClient {
  readonly #options: RacpClientOptions;
  readonly #pending = new Map<string, Pending>();
  /**
   * Outlives the transport, so that after a reconnect a caller can still ask where to go on.
   */
  readonly #cursors = new Map<string, RacpCursor>();
  #hostCursor: RacpCursor | undefined;
  /**
   * Handlers compare their own transport with this one; a transport that was dropped or replaced
   * is no longer listened to.
   */
  #transport: RacpTransport | undefined;
  #state: RacpClientState = 'disconnected';
  #initialized: Answer<'connection/initialize'> | undefined;
  /**
   * Goes on counting across transports, so an id such as `c7` is not given out a second time after
   * a reconnect.
   */
  #requests = 0;
  /**
   * Tries since the last connection that stood; sets the length of the next wait.
   */
  #attempts = 0;
  #isClosedByUser = false;
  /**
   * The loop under way, kept so that a second one is not started beside it.
   */
  #reconnecting: Promise<void> | undefined;

  constructor(options: RacpClientOptions) {
    this.#options = options;
  }

  get state(): RacpClientState {
    return this.#state;
  }

  /** The remote host's description of itself. */
  get initialized(): Answer<'connection/initialize'> | undefined {
    return this.#initialized;
  }

  /** The place to go on from in the events of a session, or of the remote host itself. */
  cursorFor = (hostSessionId: string): RacpCursor | undefined => this.#cursors.get(hostSessionId);
  cursorForHost = (): RacpCursor | undefined => this.#hostCursor;

  async connect(): Promise<Answer<'connection/initialize'>> {
    this.#isClosedByUser = false;
    this.#setState('connecting');
    try {
      const answer = await this.#open();
      this.#attempts = 0;
      this.#setState('connected');
      return answer;
    } catch (failure) {
      const error = toRacpError(failure, 'REMOTE_CONNECTION_FAILED');
      this.#setState('error', error);
      throw error;
    }
  }

  close(): void {
    // Set before anything else: an `#open` that still waits for its transport, and a reconnect
    // loop in its pause, look at this when they wake.
    this.#isClosedByUser = true;
    this.#drop(new RacpError('HOST_DISCONNECTED', 'client closed'));
    this.#setState('disconnected');
  }

  request: RacpAsk = async (method, ...params) => {
    // During the handshake a transport is there already but the state is not 'connected', so
    // callers are turned away until the host has answered.
    if (!this.#transport || this.#state !== 'connected') {
      throw new RacpError('HOST_DISCONNECTED', `not connected (${this.#state})`, {
        retriable: true,
      });
    }
    return this.#send(method, ...params);
  };

  /** Forgets the transport, and with it whatever it still has to say. */
  #drop(error: RacpError): void {
    // Let go before it is closed, so that its close event is not taken for a lost line and starts
    // no reconnecting. For the same reason the waiting requests are rejected here and not in
    // `#handleClose`.
    const transport = this.#transport;
    this.#transport = undefined;
    this.#rejectPending(error);
    transport?.close(1000, 'client closed');
  }

  async #open(): Promise<Answer<'connection/initialize'>> {
    const transport = await this.#options.transport();
    // `close` may have been called while the transport was opening. It could not reach this one
    // then, so it is closed here.
    if (this.#isClosedByUser) {
      transport.close(1000, 'client closed');
      throw new RacpError('HOST_DISCONNECTED', 'client closed');
    }
    // Must be set before the handshake, as `#send` writes to this field and the handlers below
    // check it.
    this.#transport = transport;
    transport.onMessage((text) => {
      if (transport === this.#transport) this.#receive(text, transport);
    });
    transport.onError((error) => {
      this.#options.log?.('warn', 'racp transport error', error.message);
    });
    transport.onClose((end) => {
      if (transport === this.#transport) this.#handleClose(end);
    });
    try {
      // Uses `#send` and not `request`, which would refuse because the state is not 'connected'
      // yet.
      const answer = await this.#send('connection/initialize', {
        protocolVersion: RACP_PROTOCOL_VERSION,
        client: this.#options.client,
        bindings: ['RACP-WS'],
        capabilities: {
          eventReplay: true,
          approvals: true,
          inputRequests: true,
          turnQueue: true,
          hostEvents: true,
          history: true,
          terminal: true,
        },
      });
      transport.send(
        encodeFrame({ jsonrpc: '2.0', method: 'notifications/initialized', params: {} }),
      );
      this.#initialized = answer;
      return answer;
    } catch (error) {
      // If the line was lost or `close` was called during the handshake, the field is cleared
      // already and there is nothing left to drop.
      if (transport === this.#transport) this.#drop(toRacpError(error, 'HOST_DISCONNECTED'));
      throw error;
    }
  }

  #send<Name extends Method>(method: Name, ...[params]: Params<Name>): Promise<Answer<Name>> {
    this.#requests += 1;
    const id = `c${this.#requests}`;
    const timeout = this.#options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS;
    return new Promise((resolve, reject) => {
      const pending: Pending = {
        resolve: (result) => resolve(result as Answer<Name>),
        reject,
        timer: setTimeout(() => expire(), timeout).unref(),
      };
      // Runs when the time is up, but puts the end off while pieces of a message still arrive.
      // With a timeout of 15000 ms and a last piece 4000 ms ago, it looks again in 11000 ms. With
      // no message half received, the whole timeout counts as silence and the request fails.
      const expire = () => {
        const receivingFor = this.#transport?.receivingFor() ?? timeout;
        if (receivingFor < timeout) {
          // A long answer over a thin line, or one that waits behind it.
          pending.timer = setTimeout(expire, timeout - receivingFor).unref();
          return;
        }
        this.#pending.delete(id);
        reject(new RacpError('TIMEOUT', `${method} timed out`, { retriable: true }));
      };
      // Registered before sending, so that a `send` that throws finds the entry to settle below.
      this.#pending.set(id, pending);
      try {
        this.#transport?.send(encodeFrame({ jsonrpc: '2.0', id, method, params }));
      } catch (error) {
        this.#settle(id)?.reject(toRacpError(error, 'HOST_DISCONNECTED'));
      }
    });
  }

  /** The request that waits under this id, which waits no longer. */
  #settle(id: unknown): Pending | undefined {
    // An answer whose id is no string can't belong to a request of this client. An unknown id,
    // such as that of an answer after the timeout, also yields nothing and the answer is ignored.
    if (typeof id !== 'string') return undefined;
    const pending = this.#pending.get(id);
    clearTimeout(pending?.timer);
    this.#pending.delete(id);
    return pending;
  }

  #rejectPending(error: RacpError): void {
    for (const id of [...this.#pending.keys()]) this.#settle(id)?.reject(error);
  }

  #receive(text: string, transport: RacpTransport): void {
    const frame = parseFrame(text);
    if (!frame) return;
    if (isResponse(frame)) this.#receiveAnswer(frame);
    else if (isRequest(frame)) void this.#answerServerRequest(frame, transport);
    else if (frame.method === 'session/event' && record(frame.params)) {
      const event = frame.params as RacpEvent;
      // Noted before the event is passed on, so a handler that asks for the cursor gets the place
      // of this very event.
      this.#track(event);
      this.#options.onEvent?.(event);
    } else if (frame.method === 'events/closed') {
      this.#options.onSubscriptionClosed?.(frame.params as RacpNotifications['events/closed']);
    }
  }

  #receiveAnswer({ id, result, error }: RacpResponse): void {
    const pending = this.#settle(id);
    // An error takes precedence over a result in the same frame.
    if (error) pending?.reject(errorFromObject(error));
    else pending?.resolve(result);
  }

  async #answerServerRequest(
    { id, method, params }: RacpRequest,
    transport: RacpTransport,
  ): Promise<void> {
    let answer: RacpResponse;
    try {
      const { onServerRequest } = this.#options;
      if (!onServerRequest) {
        const { methodNotFound: code } = JSON_RPC_CODES;
        const data = new RacpError('METHOD_NOT_FOUND', 'unhandled').toRemoteError('');
        const error = { code, message: 'server requests are not handled', data };
        answer = { jsonrpc: '2.0', id, error };
      } else {
        answer = { jsonrpc: '2.0', id, result: await onServerRequest(method, params) };
      }
    } catch (error) {
      answer = errorFrame(id, toRacpError(error, 'TOOL_FAILED'), '');
    }
    // The handler may have taken longer than the connection lasted. An answer to a request from an
    // earlier transport is dropped, since the id means nothing on a new one.
    if (transport === this.#transport) transport.send(encodeFrame(answer));
  }

  #track({ kind, scope, sessionId, epoch, sequence }: RacpEvent): void {
    // Other events can't be replayed from, so they leave the cursor where it was.
    if (!isDurableEventKind(kind) || typeof sequence !== 'number') return;
    if (scope === 'host') this.#hostCursor = { epoch, sequence };
    else if (sessionId) this.#cursors.set(sessionId, { epoch, sequence });
  }

  #handleClose({ code, reason }: { code: number; reason: string }): void {
    this.#transport = undefined;
    const error = new RacpError('HOST_DISCONNECTED', `connection closed (${code} ${reason})`, {
      retriable: true,
    });
    // Only a connection that stood is worth building up again.
    const hadStood = this.#state === 'connected';
    this.#rejectPending(error);
    // A line lost during the handshake has just had its request rejected; `connect` or the
    // reconnect loop deals with that failure.
    if (!hadStood) return;
    const { reconnect } = this.#options;
    if (!reconnect?.enabled) {
      this.#setState('disconnected', error);
      return;
    }
    this.#setState('reconnecting');
    // If the line is lost again while `onReconnected` is awaited, the loop is still held here. It
    // is not started twice, but sees the state 'reconnecting' and goes round once more.
    this.#reconnecting ??= this.#reconnectLoop(reconnect).finally(() => {
      this.#reconnecting = undefined;
    });
  }

  async #reconnectLoop(options: ReconnectOptions): Promise<void> {
    const {
      baseDelayMs = 500,
      maxDelayMs = 15_000,
      maxAttempts = Number.POSITIVE_INFINITY,
    } = options;
    const { sleep = sleepUnheld, onReconnected, log } = this.#options;
    while (!this.#isClosedByUser) {
      this.#attempts += 1;
      // With `maxAttempts` 3, the fourth pass ends here without a further pause or try.
      if (this.#attempts > maxAttempts) {
        const error = new RacpError('HOST_DISCONNECTED', 'reconnect attempts exhausted', {
          retriable: true,
        });
        return this.#setState('error', error);
      }
      // Doubles from the base up to the limit: by default 500, 1000, 2000, 4000 and 8000 ms, then
      // 15000 in place of 16000.
      await sleep(Math.min(baseDelayMs * 2 ** (this.#attempts - 1), maxDelayMs));
      // Leaves the state alone, as `close` has set it to 'disconnected' already.
      if (this.#isClosedByUser) return;
      try {
        await this.#open();
      } catch (error) {
        const data = { attempt: this.#attempts, error: messageOf(error) };
        log?.('warn', 'racp reconnect failed', data);
        continue;
      }
      this.#attempts = 0;
      this.#setState('connected');
      await Promise.resolve(onReconnected?.(this)).catch((error) => {
        log?.('warn', 'racp reconnect was not followed up', messageOf(error));
      });
      // The line may have gone again meanwhile.
      if (this.#state !== 'reconnecting') return;
    }
  }

  #setState(state: RacpClientState, error?: RacpError): void {
    // Set before the listener is told, so that one that reads `state` sees the new value.
    this.#state = state;
    try {
      this.#options.onStateChange?.(state, error);
    } catch {
      // A listener's failure must not disturb the connection.
    }
  }
}
