import type { Backends, MainEvents, MainWindowState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application, Images, ShellWindow } from '#platform';
import { messageOf } from '#shared/errors';
import { createHostRefresh } from '../host-refresh.ts';
import { renderTaskbarUnreadOverlayPng } from './canvas.ts';
import { formatTaskbarUnreadOverlayLabel } from './label.ts';
import { buildTaskbarUnreadOverlayPng } from './picture.ts';

const TASKBAR_UNREAD_OVERLAY_SCALE_FACTOR = 3;

export interface UnreadBadgeOptions {
  state: Pick<MainWindowState, 'mainWindow'>;
  events: Pick<MainEvents, 'notifications' | 'backends'>;
  application: Pick<Application, 'setBadgeCount'>;
  images: Images;
  platform: NodeJS.Platform;
  backends: Backends;
  isQuitting(): boolean;
  logger: Pick<Logger, 'app'>;
}

/** How many notifications are unread, on the application's icon. */
export function createTaskbarUnreadBadge(options: UnreadBadgeOptions) {
  const { state, events, images, logger, isQuitting } = options;
  let desiredCount: number | undefined;
  let appliedCount: number | undefined;
  let paintRevision = 0;

  const warn = (message: string, error: unknown) =>
    logger.app('diagnostics', 'warn', message, { data: messageOf(error) });

  async function picture(window: ShellWindow, count: number): Promise<Buffer | undefined> {
    const drawn = await renderTaskbarUnreadOverlayPng(window.page, count).catch((error) => {
      warn('taskbar overlay canvas render failed; using bitmap fallback', error);
      return undefined;
    });
    return drawn ?? buildTaskbarUnreadOverlayPng(count);
  }

  /** Windows: a small picture on the taskbar button. Of several at once, the newest wins. */
  async function paintWin32(count: number): Promise<void> {
    const window = state.mainWindow;
    if (!window || window.isDestroyed) return;
    paintRevision += 1;
    const revision = paintRevision;
    const isSuperseded = () => revision !== paintRevision || window.isDestroyed;
    try {
      const png = count > 0 ? await picture(window, count) : undefined;
      if (isSuperseded()) return;
      const image = png && images.fromPng(png, TASKBAR_UNREAD_OVERLAY_SCALE_FACTOR);
      const isShown = image !== undefined && !image.isEmpty;
      const label = formatTaskbarUnreadOverlayLabel(count) ?? '';
      window.setOverlayIcon(isShown ? image : null, isShown ? label : '');
      appliedCount = isShown ? count : 0;
    } catch (error) {
      if (!isSuperseded()) warn('taskbar overlay icon update failed', error);
    }
  }

  async function apply(count: number, force = false): Promise<void> {
    const wanted = Math.max(0, Math.floor(count) || 0);
    desiredCount = wanted;
    if (!force && wanted === appliedCount) return;
    if (options.platform === 'win32') {
      await paintWin32(wanted);
      return;
    }
    try {
      // A system that shows no counts is no failure.
      options.application.setBadgeCount(wanted);
      appliedCount = wanted;
    } catch (error) {
      warn('shell badge count update failed', error);
    }
  }

  const refresh = createHostRefresh({
    backends: options.backends,
    isQuitting,
    read: (host) => host.call('notification.list', { limit: 1 }),
    apply: ({ unreadCount }) => apply(unreadCount),
    clear: () => apply(0),
    failed: (error) => warn('taskbar unread badge refresh failed', error),
  });

  function follow(): void {
    if (!isQuitting()) refresh();
  }

  events.notifications.event(follow);
  events.backends.event(follow);

  return {
    refresh,

    /** Shows the count again, on a taskbar button that may be a new one. */
    replay(): void {
      if (desiredCount === undefined) refresh();
      else apply(desiredCount, true);
    },
  };
}
