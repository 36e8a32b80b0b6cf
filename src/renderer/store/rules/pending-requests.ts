import type { AskToolRequest } from '#shared/chat';
import { PERMISSION_TIMEOUT_MS } from '#shared/rpc';
import { withoutRecordKey } from '../keyed.ts';
import type { AppState, BySession, PendingPermission } from '../state.ts';
import { isSessionRunning } from './running.ts';

/*
 * Requests of the agent, in the order in which it asked. The user answers the first; a session
 * without one has no list.
 */

type Pending<Request> = BySession<Request[]>;

export function firstPendingPermission(
  pending: Pending<PendingPermission>,
  sessionId: string | undefined,
): PendingPermission | undefined {
  return sessionId ? pending[sessionId]?.[0] : undefined;
}

export function firstPendingAsk(
  pending: Pending<AskToolRequest>,
  sessionId: string | undefined,
): AskToolRequest | undefined {
  return sessionId ? pending[sessionId]?.[0] : undefined;
}

/** Whether the agent of the active session waits for an answer, for as long as it takes. */
export const isAsked = (state: AppState): boolean =>
  isSessionRunning(state) &&
  firstPendingAsk(state.pendingAsks, state.activeSessionId) !== undefined;

/**
 * When the time for an answer began, in milliseconds since the epoch. The agent's side tells it by
 * a clock of its own: a request that would be over already, or is still to come, begins now.
 */
export function requestBeganAt(told: number, now = Date.now()): number {
  return told <= now && now < told + PERMISSION_TIMEOUT_MS ? told : now;
}

/** How many questions wait behind the first. */
export function remainingPendingAskCount(
  pending: Pending<AskToolRequest>,
  sessionId: string | undefined,
): number {
  return Math.max(0, ((sessionId && pending[sessionId]?.length) || 0) - 1);
}

/** The requests without those that are done; the same object when there are none. */
export function withoutRequests<Request>(
  pending: Pending<Request>,
  sessionId: string,
  isDone: (request: Request) => boolean,
): Pending<Request> {
  const requests = pending[sessionId] ?? [];
  const left = requests.filter((request) => !isDone(request));
  if (left.length === requests.length) return pending;
  return left.length > 0 ? { ...pending, [sessionId]: left } : withoutRecordKey(pending, sessionId);
}
