/*
 * Shows a bell with an unread count and, behind it, a popup that lists notifications other than
 * successes. The records live in the app store: opening the popup refreshes them, and the header
 * buttons and the items call store actions. Those calls go through one `run`, whose busy flag
 * disables the buttons that would start another. The bell's component holds the filter and the
 * busy flag and hands them down, so neither depends on the popup's content staying mounted.
 */
import './notification-center.css';
import { type KeyboardEvent, useRef, useState } from 'react';
import { formatRelativeTime, useTranslator } from '#renderer/foundation';
import { joinClassNames, ListboxPopup, StatusMark, TooltipButton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { NotificationRecord } from '#shared/host';
import { endNotice, notificationKind } from '#shared/notices';
import { ClearListIcon, NotificationIcon, ReadAllIcon } from '../icons.ts';
import { STATE_TEXTS } from './session-row.tsx';

/**
 * The badge shows 99 as it is and 100 as `99+`; the label of the bell still gives the full number.
 */
const MAX_COUNTED = 99;
const FILTERS = ['all', 'unread'] as const;

/** Successes are not listed: the session's row shows them. */
const listedNotifications = (notifications: readonly NotificationRecord[]) =>
  notifications.filter((notification) => notificationKind(notification).outcome !== 'completed');

/** Runs one request at a time; a failure becomes a toast. */
function useBusy() {
  const { t } = useTranslator();
  const [isBusy, setBusy] = useState(false);
  // It doesn't refuse a second call itself: callers disable their buttons by `isBusy`. It also
  // never rejects because of the action, so callers may drop the promise.
  const run = async (action: () => Promise<unknown>) => {
    setBusy(true);
    try {
      await action();
    } catch {
      const text = t('notifications.actionFailed');
      useAppStore.getState().showToast(text, { variant: 'error' });
    }
    // Reached after a failure as well, since the catch swallows it; otherwise the buttons would
    // stay disabled.
    setBusy(false);
  };
  return { isBusy, run };
}

/** The bell with the tasks that have failed behind it. */
export function NotificationCenter() {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const [filter, setFilter] = useState<(typeof FILTERS)[number]>('all');
  const { isBusy, run } = useBusy();
  // The selector returns a number and not the filtered list, which would be a new array at each
  // call. Equal counts compare as equal.
  const unread = useAppStore(
    ({ notifications }) =>
      listedNotifications(notifications).filter(({ readAt }) => !readAt).length,
  );
  // Used as the tooltip and also in the hidden status element, so a change of the count can be
  // announced while the popup is closed.
  const label =
    unread > 0 ? t('notifications.openUnread', { count: unread }) : t('notifications.open');
  const toggle = () => {
    setOpen(!isOpen);
    // `isOpen` is still the value of this render, so the refresh goes with opening and not with
    // closing.
    if (!isOpen) void run(() => useAppStore.getState().refreshNotifications());
  };
  return (
    <>
      <ListboxPopup
        open={isOpen}
        onClose={() => setOpen(false)}
        role="dialog"
        id="notification-popover"
        side="top"
        label={t('notifications.title')}
        className="notification-center"
        menuClassName="notification-popover notification-popover-portaled"
        onMenuKeyDown={moveAmongItems}
        trigger={(ref) => (
          <TooltipButton
            ref={ref}
            className={joinClassNames(
              'icon-btn footer-notification notification-trigger',
              isOpen && 'active',
            )}
            tooltip={label}
            aria-haspopup="dialog"
            aria-controls="notification-popover"
            aria-expanded={isOpen}
            onClick={toggle}
          >
            <NotificationIcon />
            {unread > 0 && (
              <span className="notification-badge" aria-hidden="true">
                {unread > MAX_COUNTED ? `${MAX_COUNTED}+` : unread}
              </span>
            )}
          </TooltipButton>
        )}
      >
        <Notifications
          isBusy={isBusy}
          run={run}
          filter={filter}
          onFilter={setFilter}
          onClose={() => setOpen(false)}
        />
      </ListboxPopup>
      <span className="sr-only" role="status">
        {label}
      </span>
    </>
  );
}

/**
 * `isBusy` and `run` come from the parent's `useBusy`. A call of the hook in here would have a
 * busy flag of its own, which the refresh on opening would not set.
 */
interface NotificationsProps extends ReturnType<typeof useBusy> {
  filter: (typeof FILTERS)[number];
  onFilter(filter: (typeof FILTERS)[number]): void;
  onClose(): void;
}

function Notifications({ isBusy, run, filter, onFilter, onClose }: NotificationsProps) {
  const { t } = useTranslator();
  const notifications = useAppStore((state) => state.notifications);
  // This is the store's own count, not the one on the badge, which is worked out from the listed
  // notifications. The button that marks all as read goes by this one, and the button that clears
  // goes by the unfiltered list, so it can be used even when successes are all there is.
  const unreadCount = useAppStore((state) => state.unreadNotificationCount);
  const { markAllNotificationsRead, clearNotifications, openNotification } = useAppStore.getState();
  // Attached to whichever filter button is active, so it moves along with the filter.
  const chosen = useRef<HTMLButtonElement>(null);
  const shown = listedNotifications(notifications).filter(
    ({ readAt }) => filter === 'all' || !readAt,
  );
  /** The button that was pressed may rest afterwards. */
  const runFromHeader = async (action: () => Promise<unknown>) => {
    await run(action);
    // A disabled button can't keep the focus, so it goes to the active filter, and the arrow keys
    // still reach the popup. The frame's delay lets the new state be drawn first; `?.` covers a
    // popup that was closed in the meantime.
    requestAnimationFrame(() => chosen.current?.focus());
  };
  return (
    <>
      <header className="notification-header">
        <h2>{t('notifications.title')}</h2>
        {FILTERS.map((one) => (
          <button
            key={one}
            ref={one === filter ? chosen : undefined}
            type="button"
            className={joinClassNames('notification-filter', one === filter && 'active')}
            aria-pressed={one === filter}
            onClick={() => onFilter(one)}
          >
            {t(`notifications.${one}`)}
          </button>
        ))}
        <TooltipButton
          className="icon-btn"
          tooltip={t('notifications.markAllRead')}
          disabled={isBusy || unreadCount === 0}
          onClick={() => runFromHeader(markAllNotificationsRead)}
        >
          <ReadAllIcon />
        </TooltipButton>
        <TooltipButton
          className="icon-btn"
          tooltip={t('notifications.clearAll')}
          disabled={isBusy || notifications.length === 0}
          onClick={() => runFromHeader(clearNotifications)}
        >
          <ClearListIcon />
        </TooltipButton>
      </header>
      {shown.length > 0 ? (
        <div className="notification-list">
          {shown.map((notification) => (
            <NotificationItem
              key={notification.id}
              notification={notification}
              isBusy={isBusy}
              onOpen={() => {
                // Closing first is possible because `run` belongs to the bell, which stays
                // mounted, and because a failure shows as a toast outside the popup.
                onClose();
                void run(() => openNotification(notification.id));
              }}
            />
          ))}
        </div>
      ) : (
        <div className="notification-empty" role="status">
          <strong>
            {t(filter === 'unread' ? 'notifications.emptyUnreadTitle' : 'notifications.emptyTitle')}
          </strong>
          {t(filter === 'unread' ? 'notifications.emptyUnreadBody' : 'notifications.emptyBody')}
        </div>
      )}
    </>
  );
}

/** Up and down, from the header into the list, and no further than its ends. */
function moveAmongItems(event: KeyboardEvent<HTMLElement>): void {
  // Items are disabled while a request runs, so the list is empty then and the keys keep their
  // usual effect.
  const items = [
    ...event.currentTarget.querySelectorAll<HTMLElement>('.notification-item:not(:disabled)'),
  ];
  // -1 when the focus is in the header. Down then leads to 0, the first item; Up leads to -2,
  // which is raised to 0 below.
  const at = items.indexOf(event.target as HTMLElement);
  const targets: Record<string, number> = {
    ArrowDown: at + 1,
    ArrowUp: at - 1,
    Home: 0,
    End: items.length - 1,
  };
  const to = targets[event.key];
  // Keys that are not in the table, such as Tab, go on to the browser.
  if (to === undefined || items.length === 0) return;
  event.preventDefault();
  // With three items and the last one focused, Down gives 3, which is lowered to 2, so the focus
  // stays where it is.
  items[Math.max(0, Math.min(to, items.length - 1))]?.focus();
}

interface NotificationItemProps {
  notification: NotificationRecord;
  isBusy: boolean;
  onOpen(): void;
}

function NotificationItem({ notification, isBusy, onOpen }: NotificationItemProps) {
  const { id, createdAt, readAt } = notification;
  const { t, find, language } = useTranslator();
  // The outcome picks both the mark and its spoken text, so `STATE_TEXTS` needs an entry for each
  // outcome that can be listed.
  const { outcome } = notificationKind(notification);
  const { title, body } = endNotice({ text: t, find }, notification);
  return (
    <button
      type="button"
      className={joinClassNames('notification-item', !readAt && 'unread')}
      data-notification-id={id}
      disabled={isBusy}
      onClick={onOpen}
    >
      <StatusMark status={outcome} label={t(STATE_TEXTS[outcome])} />
      <span className="notification-title">{title}</span>
      <span className="notification-body">{body}</span>
      <time dateTime={createdAt}>
        {formatRelativeTime(createdAt, language, t('notifications.justNow'))}
      </time>
      {!readAt && <StatusMark status="unread" label={t('notifications.unread')} />}
    </button>
  );
}
