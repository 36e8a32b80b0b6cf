import type { NotificationRecord } from '#shared/host';

/** The inbox of ended tasks, and what the system shows of it. */
export interface NotificationRequests {
  notificationList(query?: { limit?: number }): {
    notifications: NotificationRecord[];
    /** Of all, also beyond the limit. */
    unreadCount: number;
  };
  notificationMarkRead(request: { id: string }): { ok: boolean };
  notificationMarkAllRead(): { ok: boolean };
  notificationClear(): { ok: boolean };
  /** The session that the page shows; none on its other pages. */
  notificationSetViewingSession(request: { sessionId: string | null }): { ok: boolean };
  /** Shows it unless the user looks at the matter already, or has seen it. */
  notificationShowNative(request: NativeNotificationRequest): { shown: boolean };
}

export interface NotificationPushes {
  /** The user clicked on a system notification. */
  notificationActivated: { id: string; sessionId: string };
}

export interface NativeNotificationRequest {
  /** The id in the inbox; a fresh one for what waits for the user's answer. */
  id: string;
  sessionId: string;
  kind: 'task' | 'interactive';
  title: string;
  body?: string;
  /** When the inbox got it. */
  createdAt?: string;
}
