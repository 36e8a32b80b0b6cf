/** Ends with the given signal, and when the time is over. */
export function withTimeLimit(signal: AbortSignal, ms: number): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  // Node.js drops a limit that only a combined signal hears of, and the wait never ends.
  limit.addEventListener('abort', () => {});
  return AbortSignal.any([signal, limit]);
}

/** Waits for a result; nothing when it takes longer. */
export async function inTime<Result>(
  result: Promise<Result>,
  ms: number,
): Promise<Result | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<undefined>((resolve) => {
    timer = setTimeout(resolve, ms, undefined).unref();
  });
  return Promise.race([result, late]).finally(() => clearTimeout(timer));
}
