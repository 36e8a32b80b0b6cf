import type { AskToolRequest } from '#shared/chat';
import { withoutRecordKey } from '../keyed.ts';
import type { BySession, PendingPermission } from '../state.ts';

/*
 * What the agent waits to be told, in the order in which it asked. The user answers the first; a
 * session without a question has no list.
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

/** How many questions wait behind the first. */
export function remainingPendingAskCount(
  pending: Pending<AskToolRequest>,
  sessionId: string | undefined,
): number {
  return Math.max(0, ((sessionId && pending[sessionId]?.length) || 0) - 1);
}

/** The same object when none of the session's questions is done with. */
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
