import { api } from '#renderer/foundation';
import type { useAppStore } from '#renderer/store';

type Store = Pick<typeof useAppStore, 'getState' | 'subscribe'>;

/**
 * Tells the main process what the sidebar makes of the sessions: which are pinned or archived, and
 * how they are sorted. Until it is told, the tray's menu shows none.
 */
export function syncTray({ getState, subscribe }: Store): () => void {
  let isDue = false;

  function tell(): void {
    isDue = false;
    const { ready, sessionMeta, projectMeta, sessionView } = getState();
    if (!ready) return;
    // The order that the user gave the sidebar by hand means nothing in groups of three.
    const sort = sessionView.sort === 'manual' ? 'recent' : sessionView.sort;
    const archivedProjectPaths = Object.keys(projectMeta).filter(
      (path) => projectMeta[path]?.archived,
    );
    api
      .setTraySessionPreferences({ sessionMeta, archivedProjectPaths, sort })
      .catch((error) => console.warn('Tray session synchronization failed', error));
  }

  /** Changes of one moment are told together. */
  function tellSoon(): void {
    if (isDue) return;
    isDue = true;
    queueMicrotask(tell);
  }

  tellSoon();
  return subscribe((next, previous) => {
    const isSame = (['ready', 'sessionMeta', 'projectMeta', 'sessionView'] as const).every(
      (field) => next[field] === previous[field],
    );
    if (!isSame) tellSoon();
  });
}
