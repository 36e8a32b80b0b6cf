/** Calls that a plugin may make at once. */
const BURST = 10_000;
/** Calls in each second after such a burst. */
const PER_SECOND = 5000;
const PAUSE_MS = 20;

/** Does at once what comes at a usual rate, and the rest in its order, as fast as is allowed. */
export interface Pace<Work> {
  /** How much waits now. */
  add(work: Work): number;
  stop(): void;
}

export function createPace<Work>(run: (work: Work) => void): Pace<Work> {
  let waiting: Work[] = [];
  let allowed = BURST;
  let countedAt = performance.now();
  let timer: NodeJS.Timeout | undefined;

  function refill(): void {
    const now = performance.now();
    allowed = Math.min(BURST, allowed + ((now - countedAt) * PER_SECOND) / 1000);
    countedAt = now;
  }

  function goOn(): void {
    refill();
    const next = waiting.splice(0, Math.floor(allowed));
    allowed -= next.length;
    timer = waiting.length > 0 ? setTimeout(goOn, PAUSE_MS) : undefined;
    for (const work of next) run(work);
  }

  return {
    add(work) {
      if (allowed < 1) refill();
      if (allowed >= 1 && waiting.length === 0) {
        allowed -= 1;
        run(work);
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
