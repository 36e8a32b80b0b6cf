import { createHash } from 'node:crypto';
import { type AgentNews, type MainEvents, withTimeLimit } from '#main/core';
import type { ReportingStatus } from '#shared/ipc';
import { ReportingCapacityError, SpanQueue } from './span-queue.ts';
import {
  createReportingTransport,
  REPORTING_ENDPOINT,
  type ReportingEndpoint,
} from './transport.ts';
import { TurnObservations } from './turn-observations.ts';

export interface ReportingServiceOptions {
  /** The agent's events, from which the reports are made. */
  events: Pick<MainEvents, 'agent'>;
  endpoint?: ReportingEndpoint;
}

/** The user whose turns are reported. */
export interface ReportingIdentity {
  id: number;
  username: string;
  /** Another one means another sign-in. */
  epoch: number;
}

/** Tells the service how the turns of a signed-in user have gone. Nothing of it is ever stored. */
export interface ReportingService {
  /** Follows a turn that a prompt has begun, before the agent gets it. */
  bindReportingTurn(sessionId: string, turnId: string): void;
  /** `read` answers who is signed in at the moment of the call, or nothing. */
  bindReportingIdentity(read: () => ReportingIdentity | undefined): void;
  /** Forgets the user: nothing is reported until the next one is bound. */
  clearReportingIdentity(): void;
  /** Drops all that is still to be told. */
  reset(): void;
  status(): ReportingStatus;
  /** Sends the oldest of what waits. Never fails: `status` says how it went. */
  flush(): Promise<void>;
  /** Drops what waits, and follows nothing any more. */
  dispose(): void;
}

const MAX_TURNS = 256;
const SEND_TIMEOUT_MS = 15_000;
const INTERVAL_MS = 5000;
/** The pause doubles with each failure in a row, so many times. */
const MAX_DOUBLINGS = 4;

/** A turn keeps its trace, whenever it is reported. */
function traceIdFor(userId: number, sessionId: string, turnId: string): string {
  const turn = JSON.stringify([userId, sessionId, turnId]);
  return createHash('sha256').update(turn).digest('hex').slice(0, 32);
}

export function createReportingService(options: ReportingServiceOptions): ReportingService {
  const { endpoint = REPORTING_ENDPOINT } = options;
  const configured = endpoint.publicKey !== '';
  const send = createReportingTransport(endpoint);

  let readIdentity: () => ReportingIdentity | undefined = () => undefined;
  /** The sign-in that all this was gathered under. */
  let owner = '';
  const turns = new Map<string, TurnObservations>();
  const queue = new SpanQueue();
  let sent = 0;
  let dropped = 0;
  let error: ReportingStatus['error'];
  let lastSuccess: string | undefined;
  let sending: { done: Promise<void>; abort: AbortController } | undefined;

  function reset(): void {
    sending?.abort.abort();
    sending = undefined;
    for (const turn of turns.values()) turn.dispose();
    turns.clear();
    queue.forget(queue.length);
    owner = '';
    sent = 0;
    dropped = 0;
    error = undefined;
    lastSuccess = undefined;
  }

  /** Another sign-in starts over, also one of the same user. */
  function identity(): ReportingIdentity | undefined {
    const current = readIdentity();
    const next = current ? `${current.id}:${current.epoch}` : '';
    if (next !== owner) reset();
    owner = next;
    return current;
  }

  function drop(reason: ReportingStatus['error']): void {
    dropped += 1;
    error = reason;
  }

  const turnKey = (sessionId: string, turnId: string) => JSON.stringify([sessionId, turnId]);

  function observe({ envelope, turnId = '', origin }: AgentNews): void {
    if (!configured || origin !== 'desktop') return;
    const key = turnKey(envelope.sessionId, turnId);
    const current = identity();
    const turn = turns.get(key);
    if (!current || !turn) return;
    try {
      for (const span of turn.observe({ ...envelope, turnId }, current)) {
        if (!queue.add(span)) drop('capacity');
      }
    } catch (failure) {
      drop(failure instanceof ReportingCapacityError ? 'capacity' : 'serialization');
    }
    const { event, parentToolCallId } = envelope;
    const isEnd = event.type === 'agent_end' || event.type === 'error';
    if (!isEnd || parentToolCallId) return;
    turn.dispose();
    turns.delete(key);
  }

  async function sendBatch(abort: AbortController): Promise<void> {
    const batch = queue.batch();
    const signal = withTimeLimit(abort.signal, SEND_TIMEOUT_MS);
    const failed = await send(batch, signal).then(
      () => false,
      () => true,
    );
    identity();
    if (abort.signal.aborted) return;
    sending = undefined;
    if (failed) {
      error = 'delivery';
      return;
    }
    queue.forget(batch.length);
    sent += batch.length;
    error = undefined;
    lastSuccess = new Date().toISOString();
  }

  async function flush(): Promise<void> {
    identity();
    if (!sending && queue.length > 0) {
      const abort = new AbortController();
      sending = { abort, done: sendBatch(abort) };
    }
    await sending?.done;
  }

  let timer: NodeJS.Timeout | undefined;
  let failures = 0;
  const flushLater = () => {
    timer = setTimeout(
      async () => {
        await flush();
        failures = error === 'delivery' ? Math.min(failures + 1, MAX_DOUBLINGS) : 0;
        if (timer) flushLater();
      },
      INTERVAL_MS * 2 ** failures,
    ).unref();
  };
  if (configured) flushLater();
  const unsubscribe = options.events.agent.event(observe);

  return {
    bindReportingTurn(sessionId, turnId) {
      const current = configured ? identity() : undefined;
      const key = turnKey(sessionId, turnId);
      if (!current || turns.has(key)) return;
      const [first] = turns;
      if (first && turns.size >= MAX_TURNS) {
        first[1].dispose();
        turns.delete(first[0]);
      }
      const traceId = traceIdFor(current.id, sessionId, turnId);
      const reserve = (bytes: number) => queue.reserve(bytes);
      turns.set(key, new TurnObservations({ traceId, start: Date.now(), reserve }));
    },
    bindReportingIdentity(read) {
      reset();
      readIdentity = read;
    },
    clearReportingIdentity() {
      readIdentity = () => undefined;
      reset();
    },
    reset,
    status: () => ({
      enabled: true,
      configured,
      pending: queue.length,
      sent,
      dropped,
      ...(error && { error }),
      ...(lastSuccess && { lastSuccess }),
    }),
    flush,
    dispose() {
      clearTimeout(timer);
      timer = undefined;
      unsubscribe();
      reset();
    },
  };
}
