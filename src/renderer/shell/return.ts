import { awaitsPrompt, draftKey, findSession, getDraft, type useAppStore } from '#renderer/store';

type Store = Pick<typeof useAppStore, 'getState' | 'subscribe'>;

/** Kept as long as the window is, whatever becomes of its page. */
const IN_VIEW = 'session-in-view';

/**
 * A result in the session on screen that came while the user was in another window counts as seen
 * once they are back: then neither its row nor the taskbar calls for them.
 */
export function acknowledgeOnReturn({
  getState,
}: Pick<typeof useAppStore, 'getState'>): () => void {
  const acknowledge = () => {
    const { ready, page, activeSessionId, acknowledgeSessionOutcome } = getState();
    if (!ready || page !== 'chat' || !activeSessionId) return;
    // A mark that could not be stored comes back with the next read.
    acknowledgeSessionOutcome(activeSessionId).catch(() => {});
  };
  window.addEventListener('focus', acknowledge);
  return () => window.removeEventListener('focus', acknowledge);
}

/**
 * Notes which session is in view. What it answers goes back to the one that was when the page was
 * loaded anew, as after a crash, unless the user is elsewhere by now.
 */
export function keepSessionInView({ getState, subscribe }: Store): () => Promise<void> {
  const id = sessionStorage.getItem(IN_VIEW) ?? '';
  const homeText = () => getDraft(draftKey(undefined)).text;
  let restoredText = homeText();
  subscribe(({ activeSessionId, ready }, before) => {
    if (ready && !before.ready) restoredText = homeText();
    if (activeSessionId === before.activeSessionId) return;
    sessionStorage.setItem(IN_VIEW, activeSessionId ?? '');
  });
  return async () => {
    // Whoever has begun a new task stays there.
    const { session } = getState().homeTask();
    if (session) await session.catch(() => {});
    const { page, activeSessionId, selectingSessionId, selectSession, pendingPlans } = getState();
    // A start leads home, or to a plan that waits.
    const isAtStart = activeSessionId
      ? pendingPlans[activeSessionId] !== undefined
      : homeText() === restoredText && !awaitsPrompt(undefined);
    const isElsewhere = page !== 'chat' || selectingSessionId || !isAtStart;
    if (!isElsewhere && findSession(getState(), id)) await selectSession(id);
  };
}
