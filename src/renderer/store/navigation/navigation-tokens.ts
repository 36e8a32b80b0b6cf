import { isSessionRunning } from '../rules/running.ts';
import type { AppState } from '../state.ts';

/** Compared by identity. */
export interface SessionSelectionToken {
  id: string;
  intent: number;
}

/** Tells an action that has waited whether the user went elsewhere meanwhile. */
export interface NavigationTokens {
  beginNavigationIntent(): number;
  navigationIntentIsCurrent(intent: number): boolean;
  /** Takes the place of any other selection. */
  beginSessionSelection(sessionId: string, intent: number): SessionSelectionToken;
  isCurrentSessionSelection(token: SessionSelectionToken): boolean;
  isSessionSelectionPending(sessionId: string): boolean;
  isSessionSelectionForIntent(intent: number): boolean;
  /** Does nothing for a selection that was overtaken. */
  clearSessionSelection(token: SessionSelectionToken): void;
  /** Runs the step when all earlier ones have settled. */
  queueWorkspaceAlignment<Result>(step: () => Promise<Result>): Promise<Result>;
}

export function createNavigationTokens(): NavigationTokens {
  let latestIntent = 0;
  let selection: SessionSelectionToken | undefined;
  let alignment: Promise<unknown> = Promise.resolve();

  return {
    beginNavigationIntent() {
      latestIntent += 1;
      return latestIntent;
    },
    navigationIntentIsCurrent: (intent) => intent === latestIntent,
    beginSessionSelection(id, intent) {
      selection = { id, intent };
      return selection;
    },
    isCurrentSessionSelection: (token) => selection === token,
    isSessionSelectionPending: (sessionId) => selection?.id === sessionId,
    isSessionSelectionForIntent: (intent) => selection?.intent === intent,
    clearSessionSelection(token) {
      if (selection === token) selection = undefined;
    },
    queueWorkspaceAlignment(step) {
      const result = alignment.then(step);
      alignment = result.catch(() => {});
      return result;
    },
  };
}

/** Whether nothing has changed on screen since, and nothing is about to. */
export function isSettledView(before: AppState, now: AppState): boolean {
  return (
    now.activeSessionId === before.activeSessionId &&
    now.messages === before.messages &&
    !isSessionRunning(now) &&
    !now.selectingSessionId
  );
}
