/*
 * Keeps the listed notifications, the unread count and the session outcomes in step with the main
 * process. Two guards work together: the generation turns away lists that are out of date, and the
 * marks are laid over those that are accepted. Marking and clearing go through `send` and reach
 * the marks and the store only after the request has succeeded. A notification that is received
 * goes straight into the store.
 */
import { api } from '#renderer/foundation';
import type { NotificationRecord } from '#shared/host';
import { latestSessionOutcomes, notificationKind } from '#shared/notices';
import { withoutRecordKey } from '../keyed.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import type { CatalogActions } from './catalog-actions.ts';
import { createNotificationMarks } from './notification-marks.ts';

/**
 * Bounds both the list that is asked for and the one that is held; the unread count may be higher.
 */
const MAX_NOTIFICATIONS = 200;

type Inbox = Pick<AppState, 'notifications' | 'unreadNotificationCount' | 'sessionOutcomes'>;

const unreadOf = (notifications: readonly NotificationRecord[]) =>
  notifications.filter(({ readAt }) => !readAt);

const sessionsOf = (notifications: readonly NotificationRecord[]) =>
  new Set(notifications.map(({ sessionId }) => sessionId));

/** The outcomes with those of some sessions told anew by what is listed. */
function outcomesAfter(
  outcomes: AppState['sessionOutcomes'],
  sessionIds: ReadonlySet<string>,
  notifications: readonly NotificationRecord[],
): AppState['sessionOutcomes'] {
  // Sessions outside `sessionIds` keep their outcome. One inside loses it unless the listed
  // notifications yield it again.
  const others = Object.entries(outcomes).filter(([id]) => !sessionIds.has(id));
  const listed = notifications.filter(({ sessionId }) => sessionIds.has(sessionId));
  return { ...Object.fromEntries(others), ...latestSessionOutcomes(listed) };
}

/** The inbox with some notifications read. */
function withRead(state: Inbox, ids: ReadonlySet<string>, readAt: string): Inbox {
  // Only those that are still unread here lower the count: with 5 unread and two ids, one of them
  // read already, 4 remain.
  const read = unreadOf(state.notifications).filter(({ id }) => ids.has(id));
  const notifications = state.notifications.map((notification) =>
    read.includes(notification) ? { ...notification, readAt } : notification,
  );
  return {
    notifications,
    unreadNotificationCount: Math.max(0, state.unreadNotificationCount - read.length),
    sessionOutcomes: outcomesAfter(state.sessionOutcomes, sessionsOf(read), notifications),
  };
}

type NotificationActions = Pick<
  CatalogActions,
  | 'refreshNotifications'
  | 'receiveNotification'
  | 'markNotificationRead'
  | 'markAllNotificationsRead'
  | 'clearNotifications'
  | 'openNotification'
  | 'acknowledgeSessionOutcome'
>;

/**
 * The inbox. What happens here counts at once and stays so, also when a list that was read before
 * arrives after it.
 */
export function createNotificationActions(
  store: StoreAccess,
  runtime: SessionRuntime,
): NotificationActions {
  const marks = createNotificationMarks();
  /** Rises with every change made here; lists that were asked for before it are dropped. */
  let notificationGeneration = 0;

  const refreshNotifications = async () => {
    const asked = notificationGeneration;
    const answer = await api.listNotifications({ limit: MAX_NOTIFICATIONS });
    if (notificationGeneration !== asked) return;
    const listed = answer.notifications;
    const notifications = listed
      .filter((notification) => !marks.isCleared(notification))
      .map(marks.marked);
    // Counts the unread that were read or cleared here but not yet in the answer. If 3 listed are
    // unread, one is marked and one cleared, this is 3 - 1 = 2, and an `unreadCount` of 250
    // becomes 248.
    const readHere = unreadOf(listed).length - unreadOf(notifications).length;
    store.set(({ sessionOutcomes }) => ({
      notifications,
      unreadNotificationCount: Math.max(0, answer.unreadCount - readHere),
      sessionOutcomes: outcomesAfter(sessionOutcomes, sessionsOf(listed), notifications),
    }));
  };

  /** Sends a change. When that fails and nothing newer has happened, the list is read anew. */
  const send = async (request: () => Promise<unknown>) => {
    notificationGeneration += 1;
    const sent = notificationGeneration;
    try {
      await request();
    } catch (error) {
      // After a newer change the list is left to that one. A failure of this reading is swallowed
      // so that the caller gets the error of the request itself.
      if (notificationGeneration === sent) await refreshNotifications().catch(() => {});
      throw error;
    }
  };

  const markNotificationRead = async (id: string) => {
    const isUnread = unreadOf(store.get().notifications).some((other) => other.id === id);
    if (!isUnread) return;
    await send(() => api.markNotificationRead(id));
    // Set before the store, and only on success. A list that was asked for while the request ran
    // passes the generation check, and this mark keeps the notification read in it.
    marks.markRead([id]);
    store.set((state) => withRead(state, new Set([id]), new Date().toISOString()));
  };

  return {
    refreshNotifications,
    receiveNotification(notification) {
      const { notifications } = store.get();
      const isKnown = notifications.some(({ id }) => id === notification.id);
      // An unreadable date is refused by itself, since NaN compares as false and would pass for
      // not cleared. `marked` returns the same object when no mark applies, so another object
      // means that it was read here.
      const isStale =
        Number.isNaN(Date.parse(notification.createdAt)) ||
        marks.isCleared(notification) ||
        (!notification.readAt && marks.marked(notification) !== notification);
      if (isKnown || isStale) return false;
      notificationGeneration += 1;
      // The count is raised even when the list is full: with 200 listed and all unread, the oldest
      // entry drops off and the count becomes 201.
      store.set((state) => ({
        notifications: [notification, ...state.notifications].slice(0, MAX_NOTIFICATIONS),
        unreadNotificationCount: state.unreadNotificationCount + (notification.readAt ? 0 : 1),
        sessionOutcomes: {
          ...state.sessionOutcomes,
          [notification.sessionId]: notificationKind(notification).outcome,
        },
      }));
      return true;
    },
    markNotificationRead,
    async markAllNotificationsRead() {
      const { notifications, unreadNotificationCount } = store.get();
      if (unreadNotificationCount === 0) return;
      const ids = unreadOf(notifications).map(({ id }) => id);
      // Taken before the request, like the ids, so that a notification created while it runs stays
      // unread.
      const now = Date.now();
      await send(api.markAllNotificationsRead);
      marks.markRead(ids);
      marks.markAllRead(now);
      store.set((state) => {
        const inbox = withRead(state, new Set(ids), new Date(now).toISOString());
        // Unread notifications beyond the loaded list were marked as read, too.
        return { ...inbox, unreadNotificationCount: unreadOf(inbox.notifications).length };
      });
    },
    async clearNotifications() {
      const now = Date.now();
      await send(api.clearNotifications);
      marks.clear(now);
      store.set({ notifications: [], unreadNotificationCount: 0, sessionOutcomes: {} });
      // The store was emptied of everything, including what came during the request. Notifications
      // created after `now` are not covered by the mark and return with this list.
      await refreshNotifications();
    },
    async openNotification(id) {
      // Begun before the wait for the request, so that a navigation the user starts meanwhile wins
      // over this one.
      const navigationIntent = runtime.beginNavigationIntent();
      const notification = store.get().notifications.find((other) => other.id === id);
      if (!notification) return;
      // Unread, it comes back with the next list; the way to its session is open all the same.
      await markNotificationRead(id).catch(() => {});
      if (!runtime.navigationIntentIsCurrent(navigationIntent)) return;
      await store.get().selectSession(notification.sessionId, { navigationIntent });
    },
    async acknowledgeSessionOutcome(sessionId) {
      store.set((state) => {
        const sessionOutcomes = withoutRecordKey(state.sessionOutcomes, sessionId);
        return sessionOutcomes === state.sessionOutcomes ? state : { sessionOutcomes };
      });
      const unread = unreadOf(store.get().notifications).filter(
        (notification) => notification.sessionId === sessionId,
      );
      // One after another, because each `send` raises the generation: sent together, an earlier
      // one that fails would no longer read the list anew. The first failure ends the loop and
      // rejects.
      for (const { id } of unread) await markNotificationRead(id);
    },
  };
}
