import type { PageWindow } from './dom.ts';
import type { NoticeOutcome, PageMessage } from './messages.ts';

/**
 * Shows notifications of the system in the name of the page, and tells what becomes of each. Runs in
 * pages as source text.
 */
export function createNotices(window: PageWindow, post: (message: PageMessage) => void) {
  const outcomes: NoticeOutcome[] = ['show', 'click', 'close', 'error'];
  const shown = new Map<number, { close(): void }>();
  return {
    show(id: number, title: string, body: string): void {
      const notice = new window.Notification(title, { body });
      shown.set(id, notice);
      for (const outcome of outcomes) {
        notice.addEventListener(outcome, () => {
          if (outcome === 'close') shown.delete(id);
          post(['notice', id, outcome]);
        });
      }
    },
    close: (id: number) => shown.get(id)?.close(),
  };
}
