import type { ConfigSyncApproval, ConfigSyncStatus } from '#shared/host';
import type { SyncFailure } from './failure.ts';

export interface Facts {
  isConfigured: boolean;
  /** The vault's key is here. */
  isOpen: boolean;
  /** Data are moved, or the user waits for it. */
  isRunning: boolean;
  isPaused: boolean;
  /** How the last run ended, when it failed. */
  failure: SyncFailure | undefined;
  approvals: readonly Pick<ConfigSyncApproval, 'reason'>[];
  hasLocalChanges: boolean;
}

/** The server can't be reached now, and may be later. */
const PASSING: ReadonlySet<SyncFailure> = new Set(['NETWORK', 'TIMEOUT', 'SERVER', 'RATE_LIMIT']);

/** The one word for how things stand: the first that applies. */
export function statusOf(facts: Facts): ConfigSyncStatus {
  const { failure, approvals } = facts;
  if (!facts.isConfigured) return 'notConfigured';
  if (!facts.isOpen) return 'locked';
  if (facts.isRunning) return 'syncing';
  if (facts.isPaused) return 'paused';
  if (failure === 'UNSUPPORTED') return 'unsupportedServer';
  if (failure) return PASSING.has(failure) ? 'offline' : 'error';
  if (approvals.some(({ reason }) => reason === 'conflict')) return 'conflict';
  if (approvals.length > 0) return 'awaitingActivation';
  return facts.hasLocalChanges ? 'localChangesPending' : 'upToDate';
}

/** Mended by somebody at the server, or by itself when another network answers in its place. */
const LASTING: ReadonlySet<SyncFailure> = new Set(['QUOTA', 'PERMISSION', 'NOT_FOUND', 'REDIRECT']);

const RETRIED: ReadonlySet<SyncFailure> = new Set([...PASSING, 'CONFLICT', 'DEVICE']);

const MINUTE_MS = 60_000;

/** When a run that failed is tried again by itself; nothing when the user has to ask for it. */
export function retryDelay(
  failure: SyncFailure,
  attempt: number,
  retryAfterMs: number | undefined,
): number | undefined {
  if (LASTING.has(failure)) return 60 * MINUTE_MS;
  if (!RETRIED.has(failure)) return undefined;
  const doubled = Math.min(60, 2 ** attempt) * MINUTE_MS;
  // Devices that failed together do not come back together.
  return Math.max(retryAfterMs ?? 0, doubled * (0.75 + Math.random() / 2));
}
