import { withoutRecordKey } from './keyed.ts';
import type { BySession, SessionState } from './state.ts';

/** The state before anything is kept for a session. */
export const EMPTY_SESSION_STATE: SessionState = {
  sessionMeta: {},
  sessionHistory: {},
  retainedTranscripts: {},
  transcriptViews: {},
  sessionCompactions: {},
  deletedMessages: {},
  runningSessions: {},
  stoppingSessions: {},
  agentStatuses: {},
  latestTurnResults: {},
  sessionOutcomes: {},
  pendingPermissions: {},
  pendingAsks: {},
  queuedPrompts: {},
  planningStates: {},
  pendingPlans: {},
  planCheckpoints: {},
  workPanelContexts: {},
};

/** The state as if the session had never been. */
export function withoutSession(state: SessionState, sessionId: string): SessionState {
  const keys = Object.keys(EMPTY_SESSION_STATE) as (keyof SessionState)[];
  return Object.fromEntries(
    keys.map((key) => [key, withoutRecordKey(state[key] as BySession<unknown>, sessionId)]),
  ) as unknown as SessionState;
}
