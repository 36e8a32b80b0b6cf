import { withoutRecordKey } from '../keyed.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState, BySession } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { dropRetainedTranscript } from '../transcripts/retained.ts';
import { swapWorkPanelContext } from '../work-panel/contexts.ts';

/** All that the store keeps for each session. */
const KEPT_BY_SESSION = [
  'sessionMeta',
  'runningSessions',
  'agentStatuses',
  'sessionOutcomes',
  'queuedPrompts',
  'workPanelContexts',
  'pendingPermissions',
  'pendingAsks',
  'latestTurnResults',
  'planningStates',
  'pendingPlans',
  'planCheckpoints',
  'sessionCompactions',
  'sessionHistory',
  'transcriptViews',
] as const satisfies (keyof AppState)[];

/** The way back without the steps that led to the session. */
function withoutNavEntries(
  { navStack, navIndex }: Pick<AppState, 'navStack' | 'navIndex'>,
  sessionId: string,
): Pick<AppState, 'navStack' | 'navIndex'> {
  const left = navStack.filter((entry) => entry.sessionId !== sessionId);
  const stack = left.length > 0 ? left : [{ page: 'chat' as const }];
  return { navStack: stack, navIndex: Math.min(navIndex, stack.length - 1) };
}

/** Takes a session that was deleted out of the page. The chat shows a draft in its place. */
export function forgetSession(
  store: StoreAccess,
  runtime: SessionRuntime,
  manualSessionTitles: Set<string>,
  sessionId: string,
): void {
  manualSessionTitles.delete(sessionId);
  runtime.pendingSessionConfigurations.delete(sessionId);
  runtime.sessionTranscriptCache.delete(sessionId);
  runtime.sessionHistoryCache.delete(sessionId);
  runtime.liveSessionTranscripts.delete(sessionId);
  store.set((state) => {
    const isShown = state.activeSessionId === sessionId;
    // Its panel is put away first, so that it is forgotten with the rest.
    const panel = isShown ? swapWorkPanelContext(state) : {};
    const { retainedSessionIds, retainedTranscripts } = state;
    const kept = KEPT_BY_SESSION.map((key) => {
      const values: BySession<unknown> = { ...state, ...panel }[key];
      return [key, withoutRecordKey(values, sessionId)];
    });
    return {
      ...panel,
      ...Object.fromEntries(kept),
      ...dropRetainedTranscript({ retainedSessionIds, retainedTranscripts }, sessionId),
      ...withoutNavEntries(state, sessionId),
      sessions: state.sessions.filter(({ id }) => id !== sessionId),
      ...(isShown && { activeSessionId: undefined, messages: [], isRunning: false }),
      ...(state.selectingSessionId === sessionId && { selectingSessionId: undefined }),
    };
  });
}
