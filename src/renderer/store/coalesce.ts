/**
 * Keeps a job from running beside itself. A call while it runs gets the result of one more run,
 * which begins when this one has settled.
 */
export function coalesceRuns<Result>(job: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | undefined;
  let next: Promise<Result> | undefined;

  const start = (): Promise<Result> => {
    next = undefined;
    const run = job().finally(() => {
      running = undefined;
    });
    running = run;
    return run;
  };

  return () => {
    if (next) return next;
    if (!running) return start();
    next = running.then(start, start);
    return next;
  };
}
