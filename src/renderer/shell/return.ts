import type { useAppStore } from '#renderer/store';

/**
 * What has ended in the session on screen while the user was in another window is seen once they
 * are back: neither its row nor the taskbar goes on calling for them.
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
