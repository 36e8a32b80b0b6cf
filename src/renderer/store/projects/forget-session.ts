import { deleteDraft } from '../drafts/drafts.ts';
import { forgetSentPrompts } from '../drafts/sent-prompts.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState } from '../state.ts';
import { swapWorkPanelContext } from '../work-panel/contexts.ts';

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
export function forgetSession(runtime: SessionRuntime, sessionId: string): void {
  const { transcripts } = runtime;
  // A session that is being selected must not come on screen after its deletion.
  if (runtime.isSessionSelectionPending(sessionId)) runtime.beginNavigationIntent();
  deleteDraft(sessionId);
  forgetSentPrompts(sessionId);
  transcripts.forget(sessionId, (state) => {
    // The panel is put away first, so that it is forgotten with the rest of the session.
    const panel = state.activeSessionId === sessionId ? swapWorkPanelContext(state) : {};
    return {
      ...panel,
      ...withoutNavEntries(state, sessionId),
      sessions: state.sessions.filter(({ id }) => id !== sessionId),
      ...(state.selectingSessionId === sessionId && { selectingSessionId: undefined }),
    };
  });
}
