import type { AgentEventEnvelope, PlanProposal, QueueSummary, SessionRecord } from '#shared/chat';
import type { RacpEvent, RacpSession, RacpTurn } from '#shared/racp';
import { makeRemoteSessionId } from './ids.ts';
import { racpSessionToSummary, turnToQueueSummary, waitingPlan } from './records.ts';

export interface HostSessionsOptions {
  hostKey: string;
  /** The user's name for the machine. */
  label: string;
  onQueueChange(change: { sessionId: string; entries: QueueSummary[] }): void;
  /** Turns have gone on in a session in which prompts wait: nobody says which of them has begun. */
  onQueueMoved(hostSessionId: string): void;
}

/** The known sessions of one remote host, by the ids that they have there. */
export interface HostSessions {
  records(): SessionRecord[];
  get(hostSessionId: string): RacpSession | undefined;
  set(session: RacpSession): void;
  delete(hostSessionId: string): void;
  /** Follows the turns of a session. */
  follow(event: RacpEvent): void;
  /** The sessions in which a turn runs, with its id where that was told. */
  running(): [hostSessionId: string, turnId: string | undefined][];
  isRunning(hostSessionId: string): boolean;
  stopped(hostSessionId: string): void;
  /** The prompts that wait there; nothing until they were told once. */
  queue(hostSessionId: string): QueueSummary[] | undefined;
  setQueue(hostSessionId: string, turns: readonly RacpTurn[]): void;
  /** A prompt of this window waits there. */
  enqueue(hostSessionId: string, entry: QueueSummary): void;
  /** The plan that waits for the user there. */
  plan(hostSessionId: string): PlanProposal | undefined;
  forgetPlan(hostSessionId: string): void;
  followPlan(hostSessionId: string, envelope: AgentEventEnvelope): void;
}

const ENDS: ReadonlySet<string> = new Set([
  'turn.completed',
  'turn.interrupted',
  'turn.failed',
  'turn.canceled',
]);

export function createHostSessions(options: HostSessionsOptions): HostSessions {
  const sessions = new Map<string, RacpSession>();
  const running = new Map<string, string | undefined>();
  const queues = new Map<string, QueueSummary[]>();
  const plans = new Map<string, PlanProposal>();
  /** The words of this window's prompts by their turns: remote hosts do not tell them. */
  const sent = new Map<string, string>();
  const idOf = (hostSessionId: string) => makeRemoteSessionId(options.hostKey, hostSessionId);

  function changeQueue(hostSessionId: string, entries: QueueSummary[]): void {
    queues.set(hostSessionId, entries);
    options.onQueueChange({ sessionId: idOf(hostSessionId), entries });
  }

  const join = (hostSessionId: string, entry: QueueSummary) => {
    const others = queues.get(hostSessionId)?.filter(({ id }) => id !== entry.id) ?? [];
    changeQueue(hostSessionId, [...others, entry]);
  };

  return {
    records: () =>
      [...sessions].map(([id, session]) => racpSessionToSummary(idOf(id), session, options.label)),
    get: (hostSessionId) => sessions.get(hostSessionId),
    set(session) {
      sessions.set(session.id, session);
      const isRunning = session.status === 'running' || session.status === 'waiting_permission';
      if (isRunning) running.set(session.id, session.activeTurnId ?? running.get(session.id));
      else running.delete(session.id);
    },
    delete(hostSessionId) {
      for (const known of [sessions, running, queues, plans]) known.delete(hostSessionId);
    },

    follow({ kind, sessionId, turnId, payload }) {
      if (!sessionId || !kind.startsWith('turn.')) return;
      const turn = (payload as { turn?: RacpTurn } | undefined)?.turn;
      if (kind === 'turn.queued' && turn) {
        const place = (queues.get(sessionId)?.length ?? 0) + 1;
        join(sessionId, turnToQueueSummary(idOf(sessionId), turn, place, sent.get(turn.id)));
        return;
      }
      if (kind === 'turn.started') running.set(sessionId, turnId ?? turn?.id);
      else if (ENDS.has(kind)) running.delete(sessionId);
      else return;
      if (queues.get(sessionId)?.length) options.onQueueMoved(sessionId);
    },
    running: () => [...running],
    isRunning: (hostSessionId) => running.has(hostSessionId),
    stopped: (hostSessionId) => void running.delete(hostSessionId),

    queue: (hostSessionId) => queues.get(hostSessionId),
    setQueue(hostSessionId, turns) {
      const entries = turns.map((turn, place) =>
        turnToQueueSummary(idOf(hostSessionId), turn, place + 1, sent.get(turn.id)),
      );
      for (const { id } of queues.get(hostSessionId) ?? []) {
        if (!turns.some((turn) => turn.id === id)) sent.delete(id);
      }
      changeQueue(hostSessionId, entries);
    },
    enqueue(hostSessionId, entry) {
      sent.set(entry.id, entry.content);
      join(hostSessionId, entry);
    },

    plan: (hostSessionId) => plans.get(hostSessionId),
    forgetPlan: (hostSessionId) => void plans.delete(hostSessionId),
    followPlan(hostSessionId, { sessionId, turnId, ts, event }) {
      if (event.type !== 'planning_state') return;
      const { state, proposalId: id } = event;
      if (state !== 'awaiting_approval' || !id) plans.delete(hostSessionId);
      else plans.set(hostSessionId, waitingPlan({ ...event, id, sessionId, turnId }, ts));
    },
  };
}
