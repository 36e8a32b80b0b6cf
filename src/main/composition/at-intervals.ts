/**
 * Does something whenever it is asked to, but not sooner than `pauseMs` after the last time: then it
 * waits until that is over. Answers whether it was done at once.
 */
export function atIntervals(act: () => void, pauseMs: number): () => boolean {
  let last = Number.NEGATIVE_INFINITY;
  let isWaiting = false;

  function actNow(): void {
    isWaiting = false;
    last = performance.now();
    act();
  }
  return () => {
    const rest = last + pauseMs - performance.now();
    if (rest <= 0) actNow();
    else if (!isWaiting) {
      isWaiting = true;
      setTimeout(actNow, rest).unref();
    }
    return rest <= 0;
  };
}
