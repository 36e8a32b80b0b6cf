import { PROVIDER_RETRY_MAX_RETRIES } from '#shared/chat';
import { STREAM_IDLE_TIMEOUT_MS } from '#shared/rpc';
import type { ModelFailure } from './failure.ts';

const SUBAGENT_IDLE_MS = 900_000;
const FIRST_DELAY_MS = 1_000;
const LONGEST_DELAY_MS = 60_000;
/** A service that wants more patience than this has failed for now. */
const LONGEST_RETRY_AFTER_MS = 600_000;

/** How patient the agent is, in one place; tests make it less so. */
export interface Patience {
  /** Limit of a reply's silence. */
  idleMs: number;
  /** Limit of a subagent that neither gets on with its model nor runs a tool. */
  subagentIdleMs: number;
  /** The wait before the given retry, counted from 1; nothing when trying again is no use. */
  retryDelayMs(retry: number, failure: ModelFailure, infinite: boolean): number | undefined;
}

export interface PatienceOptions {
  idleMs?: number;
  /** What every wait is divided by. */
  haste?: number;
  random?: () => number;
}

export function createPatience({
  idleMs = STREAM_IDLE_TIMEOUT_MS,
  haste = 1,
  random = Math.random,
}: PatienceOptions = {}): Patience {
  return {
    idleMs,
    subagentIdleMs: SUBAGENT_IDLE_MS,
    retryDelayMs(retry, { data: { retriable, retryAfterMs = 0 } }, infinite) {
      if (!retriable || retryAfterMs > LONGEST_RETRY_AFTER_MS) return undefined;
      if (!infinite && retry > PROVIDER_RETRY_MAX_RETRIES) return undefined;
      const growing = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** (retry - 1));
      // Many desktops that lost the service together shall not come back together.
      const spread = growing * (0.8 + 0.4 * random());
      return Math.round(Math.max(spread, retryAfterMs) / haste);
    },
  };
}
