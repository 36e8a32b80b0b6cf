import { withoutRecordKey, withRecordKey } from '../keyed.ts';
import type { AppState } from '../state.ts';

/** Whether a session runs: the one on screen, unless another is named. */
export function isSessionRunning(
  { runningSessions, activeSessionId }: Pick<AppState, 'runningSessions' | 'activeSessionId'>,
  sessionId = activeSessionId,
): boolean {
  return sessionId !== undefined && runningSessions[sessionId] === true;
}

/** Whether a turn runs in a session, or has come and gone since. */
export const hasTurnBegun = (
  before: Pick<AppState, 'latestTurnResults'>,
  now: Pick<AppState, 'latestTurnResults' | 'runningSessions'>,
  sessionId: string,
): boolean =>
  now.runningSessions[sessionId] === true ||
  now.latestTurnResults[sessionId] !== before.latestTurnResults[sessionId];

/** The ids of the running sessions among these. */
export const runningIdsOf = (
  state: Pick<AppState, 'runningSessions'>,
  sessions: readonly { id: string }[],
): string[] => sessions.flatMap(({ id }) => (state.runningSessions[id] ? id : []));

export function withRunning(
  { runningSessions }: Pick<AppState, 'runningSessions'>,
  sessionId: string,
  running: boolean,
): Pick<AppState, 'runningSessions'> {
  return { runningSessions: withRecordKey(runningSessions, sessionId, running) };
}

/** A turn begins: how the last one ended is of no interest any more. */
export function withTurnBegun(
  state: AppState,
  sessionId: string,
): Pick<AppState, 'runningSessions' | 'latestTurnResults' | 'sessionOutcomes'> {
  return {
    ...withRunning(state, sessionId, true),
    latestTurnResults: withoutRecordKey(state.latestTurnResults, sessionId),
    sessionOutcomes: withoutRecordKey(state.sessionOutcomes, sessionId),
  };
}

/** A turn that could not be started. */
export function withTurnFailed(
  state: AppState,
  sessionId: string,
  errorCode: string,
): Pick<AppState, 'runningSessions' | 'latestTurnResults' | 'sessionOutcomes'> {
  const finishedAt = Date.now();
  return {
    ...withRunning(state, sessionId, false),
    latestTurnResults: {
      ...state.latestTurnResults,
      [sessionId]: {
        status: 'failed',
        turnId: `${sessionId}:${finishedAt}`,
        finishedAt,
        errorCode,
      },
    },
    sessionOutcomes: { ...state.sessionOutcomes, [sessionId]: 'failed' },
  };
}
