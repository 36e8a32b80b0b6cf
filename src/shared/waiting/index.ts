/**
 * Settles with the work, or fails as soon as nobody waits for it any more: with the signal's reason, or
 * with `failure`. The work itself may go on.
 */
export function untilAborted<Result>(
  work: Promise<Result>,
  signal: AbortSignal,
  failure: () => unknown = () => signal.reason,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(failure());
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}
