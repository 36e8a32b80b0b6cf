import type { ModelFailure } from './failure.ts';

const FIRST_DELAY_MS = 1_000;
const MAX_DELAY_MS = 60_000;
/** A service that wants more patience than this has failed for now. */
const MAX_RETRY_AFTER_MS = 600_000;

/** The wait before the given retry, counted from 1; nothing when trying again is no use. */
export function retryDelayMs(
  retry: number,
  { data: { retriable, retryAfterMs = 0 } }: ModelFailure,
  random: () => number = Math.random,
): number | undefined {
  if (!retriable || retryAfterMs > MAX_RETRY_AFTER_MS) return undefined;
  const growing = Math.min(MAX_DELAY_MS, FIRST_DELAY_MS * 2 ** (retry - 1));
  // Many desktops that lost the service together shall not come back together.
  const spread = growing * (0.8 + 0.4 * random());
  return Math.max(spread, retryAfterMs);
}
