/*
 * Builds the patches that put a session, or an empty draft, in the chat. Both functions return the
 * fields to merge, so that page, transcript, work panel and running flag change in one update.
 */
import type { TranscriptMessage } from '#shared/chat';
import { withNavEntry } from '../navigation/nav-stack.ts';
import type { AppState, SessionHistoryWindow } from '../state.ts';
import { emptyRetainedTranscripts, retainTranscript } from '../transcripts/retained.ts';
import { swapWorkPanelContext } from '../work-panel/contexts.ts';

/** The state with a session in the chat, and its panel beside it. */
export function withSessionShown(
  state: AppState,
  sessionId: string,
  messages: TranscriptMessage[],
  window: SessionHistoryWindow,
  { record }: { record: boolean },
): Partial<AppState> {
  // Later members win over spread ones, so what is named here holds whatever the helpers return.
  // With `record` false, that spread adds nothing and the way back stays as it was.
  return {
    ...swapWorkPanelContext(state, sessionId),
    ...retainTranscript(state, sessionId, messages),
    ...(record && withNavEntry(state, { page: 'chat', sessionId })),
    activeSessionId: sessionId,
    selectingSessionId: undefined,
    messages,
    sessionHistory: { ...state.sessionHistory, [sessionId]: window },
    page: 'chat',
    isRunning: state.runningSessions[sessionId] ?? false,
  };
}

/** The state with an empty draft in the chat. */
export function withDraftShown(state: AppState): Partial<AppState> {
  return {
    ...swapWorkPanelContext(state),
    ...emptyRetainedTranscripts(),
    activeSessionId: undefined,
    selectingSessionId: undefined,
    messages: [],
    page: 'chat',
    isRunning: false,
  };
}
