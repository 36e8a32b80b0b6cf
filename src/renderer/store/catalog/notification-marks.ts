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
  const readIds = new Set<string>();
  let readUntil = Number.NEGATIVE_INFINITY;
  let clearedUntil = Number.NEGATIVE_INFINITY;

  const isUntil = ({ createdAt }: NotificationRecord, time: number) =>
    Date.parse(createdAt) <= time;

  return {
    markRead(ids) {
      for (const id of ids) readIds.add(id);
    },
    markAllRead(until) {
      readUntil = until;
    },
    clear(until) {
      clearedUntil = until;
      readUntil = until;
    },
    isCleared: (notification) => isUntil(notification, clearedUntil),
    marked(notification) {
      if (notification.readAt) return notification;
      if (isUntil(notification, readUntil)) {
        return { ...notification, readAt: new Date(readUntil).toISOString() };
      }
      return readIds.has(notification.id)
        ? { ...notification, readAt: new Date().toISOString() }
        : notification;
    },
  };
}
