const WATCHDOG_INTERVAL_MS = 45_000;
const WATCHDOG_MAX_FAILURES = 3;

export const WATCHDOG_TIMEOUT_MS = 10_000;

interface WatchedChild {
  /** When it last said anything, on the clock of `performance`. */
  lastHeardAt(): number;
  killForRestart(): void;
}

export interface WatchdogOptions {
  /** The child to watch; the watch ends when there is none. */
  getChild(): WatchedChild | null;
  /** Fails when that child gives no answer. */
  ping(): Promise<unknown> | undefined;
  isQuitting(): boolean;
  /** Called before the child is killed. */
  onHang(failures: number, lastError: unknown): void;
}

/**
 * Asks a child regularly whether it still answers, and kills one that does not. A child that has
 * said anything else since it was last asked is busy, not hung. Returns the end of the watch.
 */
export function startWatchdog(options: WatchdogOptions): () => void {
  const { getChild, ping, isQuitting, onHang } = options;
  let timer: NodeJS.Timeout | undefined;
  let isActive = true;
  let failures = 0;
  let checkedAt = performance.now();

  const plan = () => {
    timer = setTimeout(() => void tick(), WATCHDOG_INTERVAL_MS).unref();
  };

  const tick = async () => {
    const child = getChild();
    if (!child || isQuitting()) return;
    let lastError: unknown;
    try {
      await ping();
      failures = 0;
    } catch (error) {
      lastError = error;
      failures = child.lastHeardAt() > checkedAt ? 0 : failures + 1;
    }
    checkedAt = performance.now();
    if (!isActive) return;
    if (getChild() !== child) failures = 0;
    if (failures < WATCHDOG_MAX_FAILURES) return plan();
    onHang(failures, lastError);
    child.killForRestart();
  };

  plan();
  return () => {
    isActive = false;
    clearTimeout(timer);
  };
}
