import type { BySession, PendingPermission } from '#renderer/store';
import type {
  CollaborationStatus,
  SessionCollaborationSummary,
  SessionReference,
} from '#shared/host';
import type { TextKey } from '#shared/texts';

/** When the card of a session reads anew what it does for others, in milliseconds. */
export const COLLABORATION_POLL_MS = 4000;
/** The interval while the card is out of sight. */
export const COLLABORATION_IDLE_POLL_MS = 10_000;
/**
 * The time after which the card says that there is no answer; one that comes later still counts.
 */
export const COLLABORATION_SLOW_MS = 5000;
export const COLLABORATION_GIVE_UP_MS = 15_000;

const COLLABORATION_STATUS_KEYS: Record<CollaborationStatus, TextKey> = {
  idle: 'sessionCollaboration.statusIdle',
  queued: 'sessionCollaboration.statusQueued',
  running: 'sessionCollaboration.statusRunning',
  waiting_permission: 'sessionCollaboration.statusPermission',
  completed: 'sessionCollaboration.statusCompleted',
  failed: 'sessionCollaboration.statusFailed',
  cancelled: 'sessionCollaboration.statusCancelled',
  interrupted: 'sessionCollaboration.statusInterrupted',
};

export const collaborationStatusLabelKey = (status: string): TextKey =>
  COLLABORATION_STATUS_KEYS[status as CollaborationStatus] ?? 'sessionCollaboration.statusUnknown';

export function isLinkedSessionRunning(
  { sessionId }: SessionReference,
  runningSessions: BySession<boolean>,
  pendingPermissions: BySession<PendingPermission[]>,
): boolean {
  return runningSessions[sessionId] === true && !pendingPermissions[sessionId]?.length;
}

const isUnderWay = (status: string) => ['running', 'queued', 'waiting_permission'].includes(status);

/** The result, unless the session works on something newer already. */
export function collaborationResultToShow({
  status,
  result,
  currentTask,
}: SessionCollaborationSummary) {
  if (!result || isUnderWay(status)) return undefined;
  if (!currentTask) return result;
  const isOfTask =
    currentTask.messageId === result.messageId &&
    !isUnderWay(currentTask.status) &&
    (!currentTask.turnId || currentTask.turnId === result.turnId);
  return isOfTask ? result : undefined;
}

/** A text on one line, cut at the end. */
export function clipPreview(text: string, max = 300): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > max ? `${line.slice(0, max).trimEnd()}…` : line;
}

export function formatHoverCardTime(time: string | undefined, locale: string): string {
  const date = new Date(time ?? '');
  if (Number.isNaN(date.getTime())) return '—';
  const isChinese = /^zh/i.test(locale);
  return new Intl.DateTimeFormat(locale, {
    year: 'numeric',
    month: isChinese ? '2-digit' : 'short',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hour12: !isChinese,
  }).format(date);
}
