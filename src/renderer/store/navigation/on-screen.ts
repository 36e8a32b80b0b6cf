import type { AppStore, StateChange } from '../store-access.ts';
import type { Transcripts } from '../transcripts/transcripts.ts';
import { swapWorkPanelContext } from '../work-panel/contexts.ts';
import { withNavEntry } from './nav-stack.ts';

/** The session that the user has gone to, also while it is still on its way to the screen. */
export const sessionInView = ({
  selectingSessionId,
  activeSessionId,
}: Pick<AppStore, 'selectingSessionId' | 'activeSessionId'>): string | undefined =>
  selectingSessionId ?? activeSessionId;

/** The changes around a session's transcript when it is shown: panel, way back, page. */
export function aroundSession(
  state: AppStore,
  sessionId: string,
  { record }: { record: boolean },
): StateChange {
  return {
    ...swapWorkPanelContext(state, sessionId),
    ...(record && withNavEntry(state, { page: 'chat', sessionId })),
    selectingSessionId: undefined,
    page: 'chat',
  };
}

/** Shows an empty draft in the chat, and changes in the same moment what belongs to it. */
export function showDraft(
  transcripts: Transcripts,
  alongside?: (state: AppStore) => StateChange,
): void {
  transcripts.clearScreen((state) => ({
    ...swapWorkPanelContext(state),
    selectingSessionId: undefined,
    page: 'chat',
    ...alongside?.(state),
  }));
}
