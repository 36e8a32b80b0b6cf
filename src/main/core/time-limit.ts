/** Ends with the given signal, and when the time is over. */
export function withTimeLimit(signal: AbortSignal, ms: number): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  // Node.js drops a limit that only a combined signal hears of, and the wait never ends.
  limit.addEventListener('abort', () => {});
  return AbortSignal.any([signal, limit]);
}
