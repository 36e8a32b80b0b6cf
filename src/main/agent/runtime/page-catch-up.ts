/*
 * Listens to agent, back-end and storage events as they pass, and keeps only what still holds:
 * statuses, open requests and current trouble. When a page asks, this is replayed through
 * `sendToRenderer`. Which turns and tool calls run is not remembered here but read from the
 * coordination at that moment, and the reply being written comes from `replyUnderWay`. The
 * listeners are attached on creation, so anything emitted earlier is unknown to a later catch-up.
 */
import type { Backends, MainEvents, SendToRenderer } from '#main/core';
import type { AgentEvent, AgentEventEnvelope } from '#shared/chat';
import type { HostStatus } from '#shared/ipc';
import type { SessionCoordination } from '../turns/coordination.ts';
import type { EventPersistence } from './persistence.ts';

export interface PageCatchUpOptions {
  backends: Backends;
  coordination: Pick<SessionCoordination, 'activeTurns' | 'activeToolCalls' | 'turnUnderWay'>;
  replyUnderWay: EventPersistence['replyUnderWay'];
  events: Pick<MainEvents, 'agent' | 'backends' | 'storage'>;
  sendToRenderer: SendToRenderer;
}

/**
 * Narrows the event along with the envelope, so that code holding a `RequestEnvelope` can read
 * `event.request` without checking the type again.
 */
type EnvelopeOf<Type extends AgentEvent['type']> = AgentEventEnvelope & {
  event: Extract<AgentEvent, { type: Type }>;
};
type RequestEnvelope = EnvelopeOf<'tool_permission_request' | 'asktool_request'>;

const isRequest = (envelope: AgentEventEnvelope): envelope is RequestEnvelope =>
  envelope.event.type === 'tool_permission_request' || envelope.event.type === 'asktool_request';

/** Tells the page what it has missed of turns and back ends, and nobody would tell again. */
export interface PageCatchUp {
  /** For a page that comes when all is under way, as after a crash or a reload. */
  tellNewPage(): Promise<void>;
  /** The part of it that concerns one session: whether a turn runs, and what that waits for. */
  tellTurn(sessionId: string): void;
  /**
   * For a page that reads a session: the reply that is being written and the calls that run, which
   * are not stored yet.
   */
  tellRunningTurn(sessionId: string): void;
}

export function createPageCatchUp(options: PageCatchUpOptions): PageCatchUp {
  const { backends, coordination, events, sendToRenderer } = options;
  // The newest status of each session, dropped when its turn ends.
  const statuses = new Map<string, AgentEventEnvelope>();
  // Keyed by request id. A Map keeps the order of insertion, so a page gets the requests in the
  // order in which they were first asked.
  const requests = new Map<string, RequestEnvelope>();
  /** The current trouble of each back end. */
  const troubles = new Map<HostStatus['component'], HostStatus>();

  let canStore = true;

  const forget = (isOver: (request: RequestEnvelope) => boolean) => {
    // Deleting the current entry while iterating over a Map is well defined and skips none of the
    // others.
    for (const [id, request] of requests) if (isOver(request)) requests.delete(id);
  };

  /** Host-core knows which of its requests the user has answered. */
  async function forgetAnswered(): Promise<void> {
    if (requests.size === 0) return;
    // With no host-core, or when the call fails, the answer is undefined and the set below empty,
    // so all permission requests held at that point are forgotten.
    const answer = await backends
      .getHost()
      ?.call('permissions.pending')
      .catch(() => undefined);
    const pending = new Set(answer?.requests.map(({ requestId }) => requestId));
    // An `asktool_request` stays whatever host-core answers. It goes when its tool call or its
    // turn ends.
    forget(
      ({ event }) =>
        event.type === 'tool_permission_request' && !pending.has(event.request.requestId),
    );
  }

  events.agent.event(({ envelope, origin }) => {
    if (origin !== 'desktop') return;
    const { sessionId, event } = envelope;
    if (isRequest(envelope)) requests.set(envelope.event.request.requestId, envelope);
    else if (event.type === 'status') statuses.set(sessionId, envelope);
    else if (event.type === 'tool_end') {
      // A call that has ended waits for nobody, so its request is dropped however it was settled.
      forget((request) => request.event.request.toolCallId === event.toolCallId);
    } else if (event.type === 'agent_end' || event.type === 'error') {
      statuses.delete(sessionId);
      forget((request) => request.sessionId === sessionId);
    }
  });

  // Good news that names a component ends that one's trouble; without a name it ends all trouble.
  events.backends.event((status) => {
    if (!status.ok) troubles.set(status.component, status);
    else if (status.component) troubles.delete(status.component);
    else troubles.clear();
  });

  events.storage.event(({ ok }) => {
    canStore = ok;
  });

  function tellTurn(sessionId: string): void {
    // A turn can still be in `activeTurns` after its end was told. Going by that map would send an
    // `agent_start` that no end follows.
    const turnId = coordination.turnUnderWay(sessionId);
    if (!turnId) return;
    const event = { type: 'agent_start' } as const;
    const status = statuses.get(sessionId);
    // The start is made anew with the current time and goes first; the status and the requests
    // follow as they were first sent.
    const missed = [
      { sessionId, turnId, ts: Date.now(), event },
      ...(status ? [status] : []),
      ...[...requests.values()].filter((request) => request.sessionId === sessionId),
    ];
    for (const envelope of missed) sendToRenderer('agentMessage', envelope);
  }

  return {
    async tellNewPage() {
      for (const status of troubles.values()) sendToRenderer('hostStatus', status);
      if (!canStore) sendToRenderer('storageStatus', { ok: false });
      // Trouble is told before this wait on host-core. The turns are read after it, so one that
      // ends meanwhile is not announced as running.
      await forgetAnswered();
      for (const sessionId of coordination.activeTurns.keys()) tellTurn(sessionId);
    },

    tellTurn,

    tellRunningTurn(sessionId) {
      const turnId = coordination.turnUnderWay(sessionId);
      if (!turnId) return;
      // Each call is told as a fresh `tool_start` that keeps its original start time. Calls left
      // over from an earlier turn of the session are not included.
      for (const call of coordination.activeToolCalls.ofTurn(sessionId, turnId)) {
        const { toolCallId, toolName, args, callPlace, startedAt: ts } = call;
        const { parentToolCallId, agentName } = call;
        const event = { type: 'tool_start', toolCallId, toolName, args, callPlace } as const;
        const envelope = { sessionId, turnId, ts, event, parentToolCallId, agentName };
        sendToRenderer('agentMessage', envelope);
      }
      const message = options.replyUnderWay(sessionId);
      // A turn may have no reply under way, for instance while only its tools run.
      if (!message) return;
      const event = { type: 'message_update', message } as const;
      sendToRenderer('agentMessage', { sessionId, turnId, ts: Date.now(), event });
    },
  };
}
