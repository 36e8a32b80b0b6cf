import type { NotificationRecord } from '#shared/host';

/** The user's changes to notifications here, until the main process knows them. */
export interface NotificationMarks {
  markRead(ids: readonly string[]): void;
  /** Marks all that were created until then, in milliseconds since the epoch. */
  markAllRead(until: number): void;
  clear(until: number): void;
  isCleared(notification: NotificationRecord): boolean;
  /** The notification as the user has left it. */
  marked(notification: NotificationRecord): NotificationRecord;
}

export function createNotificationMarks(): NotificationMarks {
  const notificationReadIds = new Set<string>();
  let notificationReadBefore = Number.NEGATIVE_INFINITY;
  let notificationClearedAt = Number.NEGATIVE_INFINITY;

  const isUntil = ({ createdAt }: NotificationRecord, time: number) =>
    Date.parse(createdAt) <= time;

  return {
    markRead(ids) {
      for (const id of ids) notificationReadIds.add(id);
    },
    markAllRead(until) {
      notificationReadBefore = until;
    },
    clear(until) {
      notificationClearedAt = until;
      notificationReadBefore = until;
    },
    isCleared: (notification) => isUntil(notification, notificationClearedAt),
    marked(notification) {
      if (notification.readAt) return notification;
      if (isUntil(notification, notificationReadBefore)) {
        return { ...notification, readAt: new Date(notificationReadBefore).toISOString() };
      }
      return notificationReadIds.has(notification.id)
        ? { ...notification, readAt: new Date().toISOString() }
        : notification;
    },
  };
}
