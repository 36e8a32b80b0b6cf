import type { Logger } from '#main/log';

/** Running turns and their transcripts get this long before the application quits without them. */
const QUIT_TURN_SETTLE_BUDGET_MS = 2000;
const ABORT_BUDGET_MS = 800;
const FLUSH_INTERVAL_MS = 50;

export interface SettleOptions {
  /** Session to its running turn; the turns' own ends empty it. */
  activeTurns: ReadonlyMap<string, string>;
  abort(sessionId: string): Promise<unknown>;
  /** Stores what streaming replies have so far. */
  saveSnapshots(): Promise<void>;
  outbox: { flush(): Promise<void>; size(): number };
  logger: Pick<Logger, 'app'>;
}

const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, Math.max(0, ms)));

/** Settles with `work`, whatever comes of it, but no later than in `ms`. */
function atMost(ms: number, work: Promise<unknown>): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, Math.max(0, ms));
    work
      .catch(() => undefined)
      .then(() => {
        clearTimeout(timer);
        resolve();
      });
  });
}

/** Ends the running turns and brings their last words to host-core, as far as the time allows. */
export async function settleRunningTurnsForQuit(options: SettleOptions): Promise<void> {
  const { activeTurns, outbox, logger } = options;
  const deadline = performance.now() + QUIT_TURN_SETTLE_BUDGET_MS;
  const left = () => deadline - performance.now();
  const running = [...activeTurns.keys()];

  await atMost(left(), options.saveSnapshots());
  await atMost(Math.min(ABORT_BUDGET_MS, left()), Promise.all(running.map(options.abort)));
  do {
    await atMost(left(), outbox.flush());
    if (running.length === 0 || (activeTurns.size === 0 && outbox.size() === 0)) return;
    await wait(Math.min(FLUSH_INTERVAL_MS, left()));
  } while (left() > 0);

  logger.app('lifecycle', 'warn', 'quit before streaming replies settled', {
    data: { running: activeTurns.size, pendingAppends: outbox.size() },
  });
}
