import type { NotificationRecord } from '#shared/host';
import type { TextKey } from '#shared/texts';

export type SessionOutcome = 'failed' | 'completed';

interface NotificationKind {
  /** How the session's last task ended: decides the marks, the bell's list and the tray. */
  outcome: SessionOutcome;
  titleKey: TextKey;
  /** For an entry with an error code, the text of that is shown instead, or "<key>WithCode". */
  bodyKey: TextKey;
}

/** Every kind of entry in the inbox. */
const KINDS: Record<NotificationRecord['kind'], NotificationKind> = {
  'task.completed': {
    outcome: 'completed',
    titleKey: 'notifications.completedTitle',
    bodyKey: 'notifications.completedBody',
  },
  'task.failed': {
    outcome: 'failed',
    titleKey: 'notifications.failedTitle',
    bodyKey: 'notifications.failedBody',
  },
};

/** Entries that a newer version has left in the inbox count as completed tasks. */
export const notificationKind = ({ kind }: Pick<NotificationRecord, 'kind'>): NotificationKind =>
  Object.hasOwn(KINDS, kind) ? KINDS[kind] : KINDS['task.completed'];

/** How each session's last task ended, as long as the user has not seen it. Newest first. */
export function latestSessionOutcomes(
  notifications: readonly Pick<NotificationRecord, 'sessionId' | 'kind' | 'readAt'>[],
): Record<string, SessionOutcome> {
  const latest = new Map<string, SessionOutcome | undefined>();
  for (const notification of notifications) {
    const { sessionId, readAt } = notification;
    if (latest.has(sessionId)) continue;
    latest.set(sessionId, readAt ? undefined : notificationKind(notification).outcome);
  }
  const unseen = [...latest].filter((entry): entry is [string, SessionOutcome] =>
    Boolean(entry[1]),
  );
  return Object.fromEntries(unseen);
}
