import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '#platform';

export type PageLoss = 'crashed' | 'hangs';

const PAUSE_MS = 5_000;
const PATIENCE_MS = 10_000;

/** Tells, at most once, that a page has died or that its scripts no longer end. */
export function watchPage(page: Page, onLost: (loss: PageLoss) => void): void {
  const closed = new AbortController();
  const lose = (loss: PageLoss) => {
    if (closed.signal.aborted) return;
    closed.abort();
    onLost(loss);
  };
  page.onDestroyed(() => closed.abort());
  page.onGone(() => lose('crashed'));

  const look = async () => {
    while (!closed.signal.aborted) {
      await sleep(PAUSE_MS, undefined, { ref: false, signal: closed.signal });
      if (!(await page.responds(PATIENCE_MS))) lose('hangs');
    }
  };
  look().catch(() => {});
}
