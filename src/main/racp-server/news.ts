import type { AgentHost, EventStream } from '#main/turn-queue';
import type { AgentEventEnvelope, AgentEventType, SessionRecord } from '#shared/chat';
import type { RacpEvent, RacpEventKind, RacpSession, RacpTurn } from '#shared/racp';

/**
 * The kind under which an agent's event is told. Requests are left out: the turn engine tells of
 * them itself, and they would stand there twice.
 */
const KINDS = {
  agent_start: 'turn.started',
  agent_end: 'turn.completed',
  error: 'turn.failed',
  turn_start: 'turn.activity',
  turn_end: 'turn.activity',
  status: 'turn.activity',
  message_start: 'item.started',
  message_update: 'item.delta',
  message_end: 'item.completed',
  user_message_persisted: 'item.completed',
  tool_start: 'item.started',
  tool_update: 'tool.progress',
  tool_end: 'item.completed',
  compaction_start: 'item.started',
  compaction_end: 'item.completed',
  planning_state: 'session.changed',
  tool_permission_request: null,
  asktool_request: null,
} as const satisfies Record<AgentEventType, RacpEventKind | null>;

/** Puts what an agent does among the events of its session. */
export function publishAgentEvent(agentHost: AgentHost, envelope: AgentEventEnvelope): void {
  const { sessionId, event, turnId, parentToolCallId, agentName } = envelope;
  const isAborted = event.type === 'error' && event.error.code === 'TURN_ABORTED';
  const kind = isAborted ? 'turn.interrupted' : KINDS[event.type];
  if (!kind) return;
  agentHost.eventsOf(sessionId).publish(
    kind,
    { event },
    {
      ...(turnId && { turnId }),
      ...(parentToolCallId && { parentToolCallId }),
      ...(agentName && { agentName }),
    },
  );
}

/** The event as its watchers get it: a turn goes by the id that the agent's events carry. */
export function eventForWatchers(agentHost: AgentHost, event: RacpEvent): RacpEvent {
  const { turn } = event.payload as { turn?: RacpTurn };
  if (!turn) return event;
  const id = agentHost.runtimeIdOf(turn.id);
  return { ...event, turnId: id, payload: { turn: { ...turn, id } } } as RacpEvent;
}

/** The remote host's news about its sessions: which there are, and how each is. */
export interface SessionNews {
  /** Newest change first. Tells the watchers what they have yet to hear of it. */
  list(): Promise<RacpSession[]>;
  /** Something may have changed. Never fails. */
  changed(): void;
}

export interface SessionNewsOptions {
  events: EventStream;
  read(): Promise<SessionRecord[]>;
  describe(session: SessionRecord): RacpSession;
}

/** Changes that come within this time are told together. */
const GATHER_MS = 50;

/** Compares the sessions with what was told of them last, whoever has changed them. */
export function createSessionNews({ events, read, describe }: SessionNewsOptions): SessionNews {
  let told: Map<string, { text: string; session: RacpSession }> | undefined;
  let isAwaited = false;
  /** Lists go out one after the other, or an old one could come after a new one. */
  let last: Promise<unknown> = Promise.resolve();

  async function look(): Promise<RacpSession[]> {
    const sessions = (await read()).map(describe);
    const now = new Map(
      sessions.map((session) => [session.id, { text: JSON.stringify(session), session }]),
    );
    const before = told;
    told = now;
    if (!before) return sessions;
    for (const [id, { text, session }] of now) {
      const known = before.get(id);
      if (!known) events.publish('session.created', { session });
      else if (known.text !== text) events.publish('session.changed', { session });
    }
    for (const [id, { session }] of before) {
      if (!now.has(id)) events.publish('session.archived', { session });
    }
    return sessions;
  }

  function list(): Promise<RacpSession[]> {
    const looking = last.then(look);
    last = looking.catch(() => {});
    return looking;
  }

  return {
    list,
    changed() {
      if (isAwaited) return;
      isAwaited = true;
      setTimeout(() => {
        isAwaited = false;
        list().catch(() => {});
      }, GATHER_MS).unref();
    },
  };
}
