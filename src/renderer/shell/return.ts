import type { useAppStore } from '#renderer/store';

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
