import { draftKey, findSession, getDraft, isEmptyDraft, type useAppStore } from '#renderer/store';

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
 * Notes which session is in view. What it answers goes back to the one that was when the page was loaded
 * anew, as after a crash, unless the user is elsewhere by now.
 */
export function keepSessionInView({ getState, subscribe }: Store): () => Promise<void> {
  const id = sessionStorage.getItem(IN_VIEW) ?? '';
  subscribe(({ activeSessionId }, before) => {
    if (activeSessionId === before.activeSessionId) return;
    sessionStorage.setItem(IN_VIEW, activeSessionId ?? '');
  });
  return async () => {
    const { page, activeSessionId, selectingSessionId, selectSession } = getState();
    const isAtHome = page === 'chat' && !activeSessionId && !selectingSessionId;
    const isWriting = !isEmptyDraft(getDraft(draftKey(undefined)));
    if (isAtHome && !isWriting && findSession(getState(), id)) await selectSession(id);
  };
}
