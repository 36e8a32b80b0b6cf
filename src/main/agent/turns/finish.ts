import type { Backends, MainEvents, TurnEnded } from '#main/core';
import type { Logger } from '#main/log';
import type { AgentEventEnvelope } from '#shared/chat';
import { messageOf, stableCode } from '#shared/errors';
import type { HostClient, TurnStatus } from '#shared/host';
import { isRpcTimeoutError } from '#shared/rpc';
import type { AgentHostBridge } from '../ports.ts';
import type { SessionCoordination } from './coordination.ts';

export interface TurnFinishingOptions {
  backends: Backends;
  getAgentHostBridge(): AgentHostBridge;
  coordination: SessionCoordination;
  logger: Pick<Logger, 'app'>;
  events: Pick<MainEvents, 'notifications' | 'turns'>;
  emitAgentEvent(envelope: AgentEventEnvelope): void;
  /** Called when host-core has the end of the turn. */
  onTurnSettled(sessionId: string, turnId: string): Promise<unknown>;
  isQuitting(): boolean;
}

export interface FinishTurnOptions {
  turnId: string;
  /** Whether the end is news for the inbox; without it, when nobody looks at the session. */
  createNotification?: boolean;
  /** Keep what host-core last heard of a reply that was still streaming. */
  recoverInflight?: boolean;
}

/**
 * Ends a turn, whatever ended it: once, and with the reason that came first. Done when the session
 * is free again. Never fails.
 */
export type FinishTurn = (
  sessionId: string,
  status: TurnStatus,
  errorCode: string | undefined,
  options: FinishTurnOptions,
) => Promise<void>;

/** Something that host-core has to hear of an ended turn. */
interface Report {
  sessionId: string;
  /** Logged when host-core does not take it. */
  failure: string;
  send(host: HostClient): Promise<void>;
  /** Called when it was heard, and the session is free. */
  heard?(): void;
  /** Why host-core has not taken it yet. */
  obstacle?: unknown;
}

const ENGINE_STATUS = { completed: 'completed', aborted: 'interrupted', error: 'failed' } as const;

/**
 * Host-core is away, its answer got lost, or it could not write, as on a full disk. Any other
 * failure is its last word.
 */
const wasMissed = (error: unknown) =>
  ['HOST_UNAVAILABLE', 'INTERNAL'].includes(stableCode(error) ?? '') || isRpcTimeoutError(error);

/** `onMissed` is called when host-core is there and could not take an end: it has to be told again. */
export function createTurnFinishing(options: TurnFinishingOptions, onMissed: () => void) {
  const { backends, getAgentHostBridge, coordination, logger, isQuitting } = options;
  const unheard: Report[] = [];
  let telling: Promise<void> = Promise.resolve();

  const warn = (message: string, sessionId: string, error: unknown) =>
    logger.app('persistence', 'warn', message, { sessionId, data: messageOf(error) });

  /** True when host-core has heard it. What it missed is kept for later. */
  async function tell(report: Report): Promise<boolean> {
    const host = backends.getHost();
    try {
      if (host) await report.send(host);
      else unheard.push(report);
      return host !== null;
    } catch (error) {
      warn(report.failure, report.sessionId, error);
      if (wasMissed(error)) {
        unheard.push({ ...report, obstacle: error });
        onMissed();
      }
      return false;
    }
  }

  async function tellUnheard(): Promise<void> {
    for (const report of unheard.splice(0)) {
      if (await tell(report)) report.heard?.();
    }
  }

  function settled(sessionId: string, turnId: string): void {
    if (isQuitting()) return;
    options.onTurnSettled(sessionId, turnId).catch((error) => {
      warn('session collaboration settlement failed', sessionId, error);
    });
  }

  function tellEngine({ sessionId, turnId, reason }: TurnEnded, errorCode = 'TURN_ERROR'): void {
    if (isQuitting()) return;
    const error = { code: errorCode, message: errorCode, retriable: false, traceId: '' };
    getAgentHostBridge().endTurn(
      sessionId,
      turnId,
      ENGINE_STATUS[reason],
      reason === 'error' ? error : undefined,
    );
  }

  const finishTurn: FinishTurn = (session, status, errorCode, { turnId: turn, ...choices }) => {
    const sessionId = session.trim();
    const turnId = turn.trim();
    return coordination.finalizeTurn(sessionId, turnId, async (ending) => {
      const { aborted, submittedPlan, usage, scheduledRunId: runId } = ending;
      const reason = aborted ? 'aborted' : status;
      const createNotification =
        choices.createNotification ??
        (!submittedPlan && coordination.shouldCreateTaskNotification(sessionId));

      /** The agent has come to an end, but nobody has answered what it needed to know. */
      let lacksAnswer = false;
      const end: Report = {
        sessionId,
        failure: 'endTurn failed',
        async send(host) {
          const answer = await host.call('session.endTurn', {
            turnId,
            status: reason,
            errorCode,
            createNotification,
            ...(usage && { usage }),
            ...(choices.recoverInflight && { recoverInflight: true }),
          });
          const { notification, recovered } = answer;
          lacksAnswer = answer.errorCode === 'PERMISSION_TIMEOUT';
          if (notification) options.events.notifications.emit({ notification });
          if (recovered) {
            const event = { type: 'message_end', message: recovered } as const;
            options.emitAgentEvent({ sessionId, turnId, ts: Date.now(), event });
          }
        },
        heard: () => settled(sessionId, turnId),
      };
      const wasHeard = await tell(end);
      if (runId) {
        await tell({
          sessionId,
          failure: 'finishRun failed',
          async send(host) {
            await host.call('scheduled.finishRun', { runId, status: reason, errorCode });
          },
        });
      }
      return () => {
        const ended = { sessionId, turnId, reason };
        options.events.turns.emit(ended);
        if (lacksAnswer) tellEngine({ ...ended, reason: 'error' }, 'PERMISSION_TIMEOUT');
        else tellEngine(ended, errorCode);
        if (wasHeard) end.heard?.();
      };
    });
  };

  return {
    finishTurn,

    /**
     * Tells host-core of the ends that it missed, in their order. Whoever asks while others do
     * waits for them, too: the end of their own session may be among those that are being told.
     */
    tellMissedEnds(): Promise<void> {
      telling = telling.then(tellUnheard);
      return telling;
    },

    /** Fails when an end of the session could not be written: until it is, no turn can begin there. */
    assertWritten(sessionId: string): void {
      const missed = unheard.find((report) => report.sessionId === sessionId);
      if (stableCode(missed?.obstacle) === 'INTERNAL') throw missed?.obstacle;
    },
  };
}
