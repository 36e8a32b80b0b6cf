/** Calls that a plugin may make at once. */
const BURST = 10_000;
/** Calls in each second after such a burst. */
const PER_SECOND = 5000;
/** What holds this process up for a millisecond counts as so many calls: a quarter of its time. */
const PER_BUSY_MS = 20;
const PAUSE_MS = 20;

/**
 * Does at once what comes at a usual rate, and the rest in its order, as fast as is allowed. Nothing is
 * done while `isBehind`: the answers would wait in memory.
 */
export interface Pace<Work> {
  /** How much waits now. */
  add(work: Work): number;
  stop(): void;
}

export function createPace<Work>(run: (work: Work) => void, isBehind: () => boolean): Pace<Work> {
  let waiting: Work[] = [];
  let allowed = BURST;
  let countedAt = performance.now();
  let timer: NodeJS.Timeout | undefined;

  function refill(): void {
    const now = performance.now();
    allowed = Math.min(BURST, allowed + ((now - countedAt) * PER_SECOND) / 1000);
    countedAt = now;
  }
  const mayRun = () => allowed >= 1 && !isBehind();
  function runNow(work: Work): void {
    const from = performance.now();
    run(work);
    allowed -= Math.max(1, (performance.now() - from) * PER_BUSY_MS);
  }

  function goOn(): void {
    refill();
    let done = 0;
    for (const work of waiting) {
      if (!mayRun()) break;
      done += 1;
      runNow(work);
    }
    waiting.splice(0, done);
    timer = waiting.length > 0 ? setTimeout(goOn, PAUSE_MS) : undefined;
  }

  return {
    add(work) {
      if (allowed < 1) refill();
      if (waiting.length === 0 && mayRun()) {
        runNow(work);
        return 0;
      }
      timer ??= setTimeout(goOn, PAUSE_MS);
      return waiting.push(work);
    },
    stop() {
      clearTimeout(timer);
      waiting = [];
    },
  };
}
