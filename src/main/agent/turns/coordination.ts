import type { MainWindowState, ShutdownState } from '#main/core';
import { shouldCreateTaskNotification } from '#main/notifications';
import { type AgentEventEnvelope, addUsage, type TokenUsage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { ArrivingPrompts, turnStopped } from './arriving-prompts.ts';
import { SessionOperations } from './operations.ts';
import { ToolCalls } from './tool-calls.ts';

export interface SessionCoordinationOptions {
  state: Pick<MainWindowState, 'mainWindow' | 'notificationViewingSessionId'> &
    Pick<ShutdownState, 'quitting'>;
  /** Told when nothing runs in a session any more, so that its next prompt may start. */
  onSessionFree(sessionId: string): void;
}

/** The facts about a turn at its end. */
export interface EndingTurn {
  /** True for a turn that was stopped or replaced, whatever the agent says of its end. */
  aborted: boolean;
  /** True once the turn has handed in a plan or a goal. */
  submittedPlan: boolean;
  usage?: TokenUsage;
  /** The scheduled run that the turn has served. */
  scheduledRunId?: string;
}

/**
 * Tells host-core of a turn's end. What it answers is called when the session is free, before the
 * next prompt can start.
 */
export type RecordEnd = (turn: EndingTurn) => Promise<() => void>;

interface OpenTurn extends EndingTurn {
  sessionId: string;
  finalization?: Promise<void>;
  /** Called when the turn has settled, before anything else can take the session. */
  waiting: (() => void)[];
}

const keyOf = (sessionId: string, turnId: string) => `${sessionId}:${turnId}`;

/**
 * Which turn runs in a session, how far its end has come, and who may change the session now. All
 * of it is lost with the process: the durable record of turns is host-core's.
 */
export interface SessionCoordination {
  /** Session to the turn that runs in it. */
  activeTurns: ReadonlyMap<string, string>;
  /**
   * Session to the scheduled run that its next or present turn serves. The scheduler enters and
   * withdraws it; the end of the turn takes it out and closes the run.
   */
  scheduledRunsBySession: Map<string, string>;
  /** The tool calls that run. */
  activeToolCalls: ToolCalls;
  arrivingPrompts: ArrivingPrompts;
  /**
   * Waits for the session's earlier operations. Whatever happens, call the release that it
   * answers, and ask for the same session again only after that.
   */
  acquireSessionOperation(sessionId: string): Promise<() => void>;
  /**
   * Keeps the next prompt from a session until what this answers is called. Operations go on there.
   */
  reserveSession(sessionId: string): () => void;
  /**
   * Changes a session at rest: its transcript, its revision or its project. Fails with
   * "AGENT_BUSY" and the given words while a turn runs.
   */
  changeIdleSession<Result>(
    sessionId: string,
    refusal: string,
    change: () => Promise<Result>,
  ): Promise<Result>;
  /** A durable turn now runs in the session. */
  beginTurn(sessionId: string, turnId: string): void;
  /**
   * The turn of the session that goes on, for whoever is to hear of it. One whose end is told and
   * yet to be recorded is still active, but none of these.
   */
  turnUnderWay(sessionId: string): string | undefined;
  /** Whether it is this turn that runs in the session. */
  isActiveTurn(sessionId: string, turnId: string | undefined): boolean;
  /** Whether tools and messages of the user may still go into the turn. */
  isTurnDispatchable(sessionId: string, turnId: string | undefined): boolean;
  /** A turn runs or is being ended, or somebody is at work on the session. */
  isSessionBusy(sessionId: string): boolean;
  /** An end that belongs to a subagent, or to a turn that no longer runs. */
  isStaleTerminalEvent(envelope: AgentEventEnvelope): boolean;
  /** Adds to the cost of the running turn, which is told with its end. */
  addActiveTurnUsage(sessionId: string, usage: TokenUsage | undefined): void;
  /** The user wants nothing of what was asked for so far, also when its turn is yet to begin. */
  noteStop(sessionId: string): void;
  /** Ends with "TURN_ABORTED" when the session is stopped after this call. */
  watchForStop(sessionId: string): AbortSignal;
  /** From now on the active turn counts as aborted, whatever the agent says of its end. */
  lockAbortReason(sessionId: string, turnId: string): void;
  /** The turn has handed in a plan or a goal, so its end is no news for the inbox. */
  markPlanSubmission(sessionId: string, turnId: string): void;
  /**
   * Calls back once the turn's end is recorded, at once when the turn does not run. The callback
   * is the first that can take the session.
   */
  waitForTurnSettlement(sessionId: string, turnId: string, callback: () => void): void;
  /**
   * Ends a turn once: who comes later gets the first one's promise, and for a turn that does not
   * run there is nothing to do.
   */
  finalizeTurn(sessionId: string, turnId: string, record: RecordEnd): Promise<void>;
  /** Whether the end of the session's turn is news: nobody looks at it. */
  shouldCreateTaskNotification(sessionId: string): boolean;
}

export function createSessionCoordination({
  state,
  onSessionFree,
}: SessionCoordinationOptions): SessionCoordination {
  const activeTurns = new Map<string, string>();
  const scheduledRunsBySession = new Map<string, string>();
  /** Who wants to know of the next stop of a session. */
  const stops = new Map<string, AbortController>();
  /** The active turns, and those whose end is still being recorded, by session and turn. */
  const openTurns = new Map<string, OpenTurn>();
  const activeToolCalls = new ToolCalls();
  const operations = new SessionOperations(startNextPrompt);

  const activeTurn = (sessionId: string): OpenTurn | undefined =>
    openTurns.get(keyOf(sessionId, activeTurns.get(sessionId) ?? ''));

  const openTurnsOf = (sessionId: string) =>
    [...openTurns.values()].filter((turn) => turn.sessionId === sessionId);

  function isSessionBusy(sessionId: string): boolean {
    const id = sessionId.trim();
    return operations.isHeld(id) || openTurnsOf(id).length > 0;
  }

  function isActiveTurn(sessionId: string, turnId: string | undefined): boolean {
    const id = turnId?.trim();
    return Boolean(id) && activeTurns.get(sessionId.trim()) === id;
  }

  function startNextPrompt(sessionId: string): void {
    if (!state.quitting && !isSessionBusy(sessionId)) onSessionFree(sessionId);
  }

  function settle(sessionId: string, turnId: string): void {
    const turn = openTurns.get(keyOf(sessionId, turnId));
    openTurns.delete(keyOf(sessionId, turnId));
    if (activeTurns.get(sessionId) === turnId) activeTurns.delete(sessionId);
    for (const wake of turn?.waiting ?? []) wake();
  }

  async function finalize(
    sessionId: string,
    turnId: string,
    turn: EndingTurn,
    record: RecordEnd,
  ): Promise<void> {
    let announce = () => {};
    try {
      announce = await record(turn);
    } finally {
      settle(sessionId, turnId);
      activeToolCalls.forgetLater(sessionId, turnId);
      announce();
      startNextPrompt(sessionId);
    }
  }

  return {
    activeTurns: activeTurns as ReadonlyMap<string, string>,

    scheduledRunsBySession,

    activeToolCalls,

    arrivingPrompts: new ArrivingPrompts(),

    acquireSessionOperation: (sessionId: string) => operations.acquire(sessionId.trim()),

    reserveSession: (sessionId: string) => operations.reserve(sessionId.trim()),

    async changeIdleSession<Result>(
      sessionId: string,
      refusal: string,
      change: () => Promise<Result>,
    ): Promise<Result> {
      const id = sessionId.trim();
      const release = await operations.acquire(id);
      try {
        // A turn whose end is told already is over in a moment.
        await Promise.all(openTurnsOf(id).map(({ finalization }) => finalization));
        if (activeTurns.has(id)) throw new CodedError('AGENT_BUSY', refusal);
        return await change();
      } finally {
        release();
      }
    },

    beginTurn(sessionId: string, turnId: string): void {
      const replaced = activeTurns.get(sessionId);
      if (replaced && !activeTurn(sessionId)?.finalization) settle(sessionId, replaced);
      activeTurns.set(sessionId, turnId);
      openTurns.set(keyOf(sessionId, turnId), {
        sessionId,
        aborted: false,
        submittedPlan: false,
        waiting: [],
      });
    },

    turnUnderWay: (sessionId: string) =>
      activeTurn(sessionId)?.finalization ? undefined : activeTurns.get(sessionId),

    isActiveTurn,

    isTurnDispatchable(sessionId: string, turnId: string | undefined): boolean {
      const turn = activeTurn(sessionId.trim());
      return isActiveTurn(sessionId, turnId) && !turn?.aborted && !turn?.finalization;
    },

    isSessionBusy,

    isStaleTerminalEvent({ sessionId, turnId, parentToolCallId, event }: AgentEventEnvelope) {
      if (event.type !== 'agent_end' && event.type !== 'error') return false;
      return Boolean(parentToolCallId) || !isActiveTurn(sessionId, turnId);
    },

    addActiveTurnUsage(sessionId: string, usage: TokenUsage | undefined): void {
      const turn = activeTurn(sessionId);
      if (turn) turn.usage = addUsage(turn.usage, usage);
    },

    noteStop(sessionId: string): void {
      stops.get(sessionId)?.abort(turnStopped());
      stops.delete(sessionId);
    },

    watchForStop(sessionId: string): AbortSignal {
      const stop = stops.get(sessionId) ?? new AbortController();
      stops.set(sessionId, stop);
      return stop.signal;
    },

    lockAbortReason(sessionId: string, turnId: string): void {
      const turn = activeTurn(sessionId);
      if (turn && isActiveTurn(sessionId, turnId)) turn.aborted = true;
    },

    markPlanSubmission(sessionId: string, turnId: string): void {
      const turn = openTurns.get(keyOf(sessionId, turnId));
      if (turn) turn.submittedPlan = true;
    },

    waitForTurnSettlement(sessionId: string, turnId: string, callback: () => void): void {
      const turn = activeTurn(sessionId);
      if (turn && isActiveTurn(sessionId, turnId)) turn.waiting.push(callback);
      else callback();
    },

    finalizeTurn(sessionId: string, turnId: string, record: RecordEnd): Promise<void> {
      const turn = openTurns.get(keyOf(sessionId, turnId));
      if (!turn || turn.finalization) return turn?.finalization ?? Promise.resolve();
      const scheduledRunId = scheduledRunsBySession.get(sessionId);
      scheduledRunsBySession.delete(sessionId);
      turn.finalization = finalize(sessionId, turnId, { ...turn, scheduledRunId }, record);
      return turn.finalization;
    },

    shouldCreateTaskNotification: (sessionId: string) =>
      shouldCreateTaskNotification(state, sessionId),
  };
}
