/*
 * Answers the requests of one client over a WebSocket and sends it the events it has asked to
 * watch. A message is parsed, passes the checks in answer, runs its method, and goes back through
 * send as a result or an error frame. The connection has to be initialized before anything else is
 * answered, and one admitted for pairing can then do nothing but pair. The subscriptions in the
 * watched map live as long as the socket.
 */
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { AgentHost, EventStream } from '#main/turn-queue';
import { messageOf } from '#shared/errors';
import {
  encodeFrame,
  errorFrame,
  isRequest,
  parseFrame,
  RACP_OPERATIONS,
  RACP_PROTOCOL_VERSION,
  type RacpCursor,
  RacpError,
  type RacpFrame,
  type RacpMethods,
  type RacpOperation,
  type RacpPrincipal,
  type RacpRequest,
  requireRole,
} from '#shared/racp';
import type { Result } from '#shared/rpc';
import { record } from '#shared/values';
import { type Methods, racpErrorOf } from './methods.ts';
import { eventForWatchers } from './news.ts';
import { PARAMS } from './params.ts';

/** A client that is so far behind its events has to begin anew. */
const MAX_UNSENT_BYTES = 64 * 1024 * 1024;

/** The right with which a connection is let in. */
export type Admission = { principal: RacpPrincipal } | { pair(label: string): Promise<string> };

export interface ConnectionOptions {
  socket: WebSocket;
  admission: Admission;
  methods: Methods;
  agentHost: AgentHost;
  hostEvents: EventStream;
  host: Result<RacpMethods, 'connection/initialize'>['host'];
  log(message: string, data: unknown): void;
}

const isOperation = (method: string): method is RacpOperation =>
  Object.hasOwn(RACP_OPERATIONS, method);

/**
 * Serves one client until its socket closes. What it has begun goes on without it. A client that is
 * silent may be a laptop that sleeps, so none is asked for a sign of life.
 */
export function serveConnection(options: ConnectionOptions): void {
  const { socket, admission, methods, agentHost, host, log } = options;
  /** By the session's id; blank for the remote host's own events. */
  const watched = new Map<string, () => void>();
  let isInitialized = false;

  function send(frame: RacpFrame): void {
    // A method may finish after its client has gone; its answer is then dropped.
    if (socket.readyState !== socket.OPEN) return;
    // Closing beats skipping a frame, which would leave an unnoticed gap in the client's events.
    if (socket.bufferedAmount > MAX_UNSENT_BYTES) socket.close(1013, 'CLIENT_TOO_SLOW');
    else socket.send(encodeFrame(frame));
  }

  function watch(sessionId: string | undefined, after: RacpCursor | undefined): RacpCursor {
    const events = sessionId === undefined ? options.hostEvents : agentHost.eventsOf(sessionId);
    const key = sessionId ?? '';
    const unwatch = events.subscribe(
      (event) =>
        send({
          jsonrpc: '2.0',
          method: 'session/event',
          params: eventForWatchers(agentHost, event),
        }),
      after,
    );
    // Watching the same session again replaces the earlier subscription, or each event would be
    // sent twice. The old one ends only after the new one exists, so a subscribe that throws
    // leaves it in place.
    watched.get(key)?.();
    watched.set(key, unwatch);
    return events.cursor;
  }

  function initialize(params: unknown): Result<RacpMethods, 'connection/initialize'> {
    if (record(params)?.protocolVersion !== RACP_PROTOCOL_VERSION) {
      throw new RacpError('PROTOCOL_MISMATCH', `this host speaks ${RACP_PROTOCOL_VERSION}`);
    }
    isInitialized = true;
    return {
      protocolVersion: RACP_PROTOCOL_VERSION,
      host,
      capabilities: {
        eventReplay: true,
        approvals: true,
        inputRequests: true,
        turnQueue: true,
        hostEvents: true,
        history: true,
      },
    };
  }

  async function answer({ method, params }: RacpRequest): Promise<unknown> {
    if (method === 'connection/initialize') return initialize(params);
    if (!isInitialized) throw new RacpError('INVALID_ARGUMENT', 'the connection must begin first');
    // Such an admission has no principal, so this branch has to end before the role check below.
    if ('pair' in admission) {
      if (method !== 'connection/pair') {
        throw new RacpError('FORBIDDEN', 'a pairing token is good for pairing only');
      }
      const label = record(params)?.deviceLabel;
      return { deviceToken: await admission.pair(typeof label === 'string' ? label : '') };
    }
    if (!isOperation(method)) {
      throw new RacpError('METHOD_NOT_FOUND', `there is no method ${method}`);
    }
    const { principal } = admission;
    // Comes before the parameters are parsed: a caller without the role gets that refusal even if
    // its parameters are malformed too.
    requireRole(principal, method);
    const given = PARAMS[method].safeParse(params);
    if (!given.success) {
      const [issue] = given.error.issues;
      throw new RacpError('INVALID_ARGUMENT', `${issue?.path.join('.')}: ${issue?.message}`);
    }
    // TypeScript can't tie the parameters to a method name known only at run time. The cast relies
    // on PARAMS and methods being looked up by the same name.
    const run = methods[method] as (params: unknown, caller: unknown) => Promise<unknown>;
    return run(given.data, { principal, watch });
  }

  async function respond(request: RacpRequest): Promise<void> {
    const { id, method } = request;
    try {
      // JSON drops undefined fields, so a method without a result answers null to keep the field
      // in the frame.
      send({ jsonrpc: '2.0', id, result: (await answer(request)) ?? null });
    } catch (error) {
      // Goes into both the log and the answer, so that a failure seen by the client can be found
      // here.
      const traceId = randomUUID();
      const failure = racpErrorOf(error);
      log('a request of another machine failed', { method, code: failure.code, traceId });
      send(errorFrame(id, failure, traceId));
    }
  }

  socket.on('message', (data, isBinary) => {
    const frame = isBinary ? undefined : parseFrame(String(data));
    // Requests aren't awaited, so a slow one doesn't hold up the next, and answers may arrive out
    // of order; clients match them by id. Binary messages and frames that aren't requests get no
    // answer.
    if (frame && isRequest(frame)) void respond(frame);
  });
  // Without a listener, Node would throw the socket's error event as an uncaught exception.
  socket.on('error', (error) => log('the line to another machine failed', messageOf(error)));
  socket.on('close', () => {
    for (const unwatch of watched.values()) unwatch();
  });
}
