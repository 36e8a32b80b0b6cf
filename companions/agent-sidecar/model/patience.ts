import { PROVIDER_RETRY_MAX_RETRIES } from '#shared/chat';
import { type ModelFailure, retryDelayMs } from '#shared/model-requests';
import { STREAM_IDLE_TIMEOUT_MS } from '#shared/rpc';

const SUBAGENT_IDLE_MS = 900_000;
const SUBAGENT_PAUSE_MS = 60_000;

/** How patient the agent is, in one place; tests make it less so. */
export interface Patience {
  /** Limit of a reply's silence. */
  idleMs: number;
  /** Limit of a subagent that neither gets on with its model nor runs a tool. */
  subagentIdleMs: number;
  /** The time that subagents have to come to a pause when the next prompt waits for that. */
  subagentPauseMs: number;
  /** The wait before the given retry, counted from 1; nothing when trying again is no use. */
  retryDelayMs(retry: number, failure: ModelFailure, infinite: boolean): number | undefined;
}

export interface PatienceOptions {
  idleMs?: number;
  /** Divides every wait. */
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
    subagentPauseMs: SUBAGENT_PAUSE_MS / haste,
    retryDelayMs(retry, failure, infinite) {
      if (!infinite && retry > PROVIDER_RETRY_MAX_RETRIES) return undefined;
      const delay = retryDelayMs(retry, failure, random);
      return delay === undefined ? undefined : Math.round(delay / haste);
    },
  };
}
