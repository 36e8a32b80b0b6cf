/*
 * Shows short texts of plugins as toasts in the window or as notifications on the desktop. Every
 * call that shows something first passes a rate limit by run, then has its text trimmed and cut. A
 * desktop notification also reveals whether the system lets it through; that result is kept in one
 * variable for all plugins, and the permission calls answer from it.
 */
import { inTime, type MainWindowState } from '#main/core';
import { bringForward, isOpen } from '#main/shell';
import type { Notifications } from '#platform';
import { APP_NAME } from '#shared/app';
import { cutText, record, trimmed } from '#shared/values';
import { apiError } from './api-error.ts';
import type { Handlers } from './handler.ts';
import { createRunRate } from './rate.ts';

const MAX_TITLE_LENGTH = 100;
const MAX_BODY_LENGTH = 240;
const PLUGIN_NOTIFICATION_TIMEOUT_MS = 2000;

/** Notifications beyond this are refused, so that no plugin can bury the desktop. */
const MAX_A_MINUTE = 20;

export interface NotificationHandlerOptions {
  notifications: Notifications;
  state: Pick<MainWindowState, 'mainWindow'>;
  /** Shows a line in the window. */
  toast(message: string): void;
}

type NotificationPermission = 'unsupported' | 'unknown' | 'granted' | 'denied';

export type NotificationHandlers = Pick<
  Handlers,
  | 'ui.showToast'
  | 'ui.notify'
  | 'ui.getNotificationPermission'
  | 'ui.requestNotificationPermission'
  | 'ui.showNativeNotification'
>;

/** Calls that tell the user something, in the window and on the desktop. */
export function createNotificationHandlers(
  options: NotificationHandlerOptions,
): NotificationHandlers {
  const { notifications, state } = options;
  /** Systems have no question for it: it shows with the first one. */
  let known: NotificationPermission = 'unknown';
  const getPluginNotificationPermission = () => (notifications.isSupported ? known : 'unsupported');
  // One count for toasts and desktop notifications together: after 15 toasts, 5 calls of either
  // kind are left.
  const mayTell = createRunRate(MAX_A_MINUTE, 60_000);

  const assertMayTell = (run: Parameters<typeof mayTell>[0]) => {
    if (!mayTell(run)) throw apiError('LIMIT_EXCEEDED', 'too many notifications in a minute');
  };

  async function showPluginNativeNotification(title: string, body: string) {
    if (!notifications.isSupported) {
      return { shown: false, permission: getPluginNotificationPermission() };
    }
    // The first outcome counts, as a promise settles once. A throw while showing is a failure like
    // any other, and a click works however late it comes.
    const outcome = new Promise<boolean>((resolve) => {
      try {
        const notification = notifications.show({ title, body });
        notification.onShow(() => resolve(true));
        notification.onFailed(() => resolve(false));
        notification.onClick(() => {
          if (isOpen(state.mainWindow)) bringForward(state.mainWindow);
        });
      } catch {
        resolve(false);
      }
    });
    // Undefined means no outcome in time. That proves nothing, so the known permission stays,
    // although the answer says it was not shown.
    const shown = await inTime(outcome, PLUGIN_NOTIFICATION_TIMEOUT_MS);
    if (shown !== undefined) known = shown ? 'granted' : 'denied';
    return { shown: shown === true, permission: getPluginNotificationPermission() };
  }

  return {
    'ui.showToast'({ run }, message) {
      assertMayTell(run);
      const text = trimmed(message);
      // An empty message shows nothing but has used up one of the calls.
      if (text) options.toast(cutText(text, MAX_BODY_LENGTH));
    },
    'ui.notify'({ run }, given) {
      assertMayTell(run);
      const { title, body } = record(given) ?? {};
      // "Sync" and "done" give "Sync: done". Without a title the name of the plugin stands there,
      // and without a body there is no colon. The limit applies to the joined text.
      const parts = [trimmed(title) ?? run.manifest.name, trimmed(body)];
      options.toast(cutText(parts.filter(Boolean).join(': '), MAX_BODY_LENGTH));
    },
    'ui.getNotificationPermission': () => getPluginNotificationPermission(),
    async 'ui.requestNotificationPermission'({ run }) {
      assertMayTell(run);
      const body = 'Native notifications are enabled for this app.';
      // Asks by showing a real notification. If the system gives no outcome in time, the answer is
      // what was known before, possibly "unknown".
      return (await showPluginNativeNotification(`${APP_NAME} notifications`, body)).permission;
    },
    'ui.showNativeNotification'({ run }, given) {
      assertMayTell(run);
      const { title, body } = record(given) ?? {};
      return showPluginNativeNotification(
        cutText(trimmed(title) ?? 'Plugin', MAX_TITLE_LENGTH),
        cutText(trimmed(body) ?? '', MAX_BODY_LENGTH),
      );
    },
  };
}
