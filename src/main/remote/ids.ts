import { CodedError } from '#shared/errors';
import { REMOTE_SESSION_PREFIX } from '#shared/sessions';
import { record } from '#shared/values';

const APPROVAL_ID_DELIMITER = '#racp-approval:';

/** A session of another machine by the name that it has in this window. */
export interface RemoteSessionId {
  hostKey: string;
  /** As its own machine calls it. May hold anything, colons too. */
  hostSessionId: string;
}

export function makeRemoteSessionId(hostKey: string, hostSessionId: string): string {
  if (hostKey.includes(':')) {
    throw new CodedError('INVALID_ARGUMENT', "remote hostKey must not contain ':'");
  }
  return `${REMOTE_SESSION_PREFIX}${hostKey}:${hostSessionId}`;
}

/** Looks at the beginning only: the rest need not be well formed. */
export const isRemoteSessionId = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(REMOTE_SESSION_PREFIX);

export function parseRemoteSessionId(sessionId: string): RemoteSessionId | undefined {
  const [, hostKey, hostSessionId] = /^remote:([^:]+):(.+)$/s.exec(sessionId) ?? [];
  return hostKey && hostSessionId ? { hostKey, hostSessionId } : undefined;
}

/** Names the session, too, so that the answer finds its way back without a list. */
export const makeRemoteApprovalRequestId = (remoteSessionId: string, hostApprovalId: string) =>
  `${remoteSessionId}${APPROVAL_ID_DELIMITER}${hostApprovalId}`;

export function parseRemoteApprovalRequestId(
  requestId: string,
): { remoteSessionId: string; hostApprovalId: string } | undefined {
  const at = requestId.indexOf(APPROVAL_ID_DELIMITER);
  const remoteSessionId = requestId.slice(0, Math.max(at, 0));
  const hostApprovalId = requestId.slice(at + APPROVAL_ID_DELIMITER.length);
  if (!isRemoteSessionId(remoteSessionId) || !hostApprovalId) return undefined;
  return { remoteSessionId, hostApprovalId };
}

/** The remote session that a request addresses. Its first argument alone can say so. */
export function sessionIdForCall([first]: readonly unknown[]): string | undefined {
  if (typeof first === 'string') return isRemoteSessionId(first) ? first : undefined;
  const { sessionId, id, requestId } = record(first) ?? {};
  if (isRemoteSessionId(sessionId)) return sessionId;
  if (isRemoteSessionId(id)) return id;
  if (typeof requestId !== 'string') return undefined;
  return parseRemoteApprovalRequestId(requestId)?.remoteSessionId;
}
