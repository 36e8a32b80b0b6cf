import { withoutRecordKey, withRecordKey } from '../keyed.ts';
import type { AppState } from '../state.ts';

/** Says of a session whether it runs, and of the chat when it shows that session. */
export function withRunning(
  { runningSessions, activeSessionId, isRunning }: AppState,
  sessionId: string,
  running: boolean,
): Pick<AppState, 'runningSessions' | 'isRunning'> {
  return {
    runningSessions: withRecordKey(runningSessions, sessionId, running),
    isRunning: activeSessionId === sessionId ? running : isRunning,
  };
}

/** A turn begins: how the last one ended is of no interest any more. */
export function withTurnBegun(
  state: AppState,
  sessionId: string,
): Pick<AppState, 'runningSessions' | 'isRunning' | 'latestTurnResults' | 'sessionOutcomes'> {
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
): Pick<AppState, 'runningSessions' | 'isRunning' | 'latestTurnResults' | 'sessionOutcomes'> {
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
