import type { Logger } from '#main/log';

/** A page that keeps crashing is loaded again no faster than this. */
const CRASH_COOLDOWN_MS = 2000;

export interface RendererGone {
  reason: string;
  exitCode: number;
  /** Whether somebody would still see the page; asked again before a late reload. */
  isWanted(): boolean;
  reload(): void;
}

/** Brings the main window's page back after its process has ended by itself. */
export function createRendererRecovery({ logger }: { logger: Pick<Logger, 'app'> }) {
  let lastCrash = Number.NEGATIVE_INFINITY;
  let waiting: NodeJS.Timeout | undefined;

  /** Answers whether the page is loaded again, now or in a moment. */
  return function recoverRendererAfterGone(gone: RendererGone): boolean {
    const { reason, exitCode, isWanted, reload } = gone;
    const isClean = reason === 'clean-exit';
    const reloaded = !isClean && isWanted();
    logger.app('diagnostics', isClean ? 'info' : 'warn', 'renderer process exited', {
      event: 'rendererProcessGone',
      data: { reason, exitCode, reloaded },
    });
    if (!reloaded) return false;

    const wait = lastCrash + CRASH_COOLDOWN_MS - performance.now();
    lastCrash = performance.now();
    clearTimeout(waiting);
    if (wait <= 0) reload();
    else {
      waiting = setTimeout(() => {
        if (isWanted()) reload();
      }, wait);
    }
    return true;
  };
}
