/*
 * Shows the application's tray icon and builds its menu from groups of sessions that others
 * supply. The one tray lives in `state.tray`, which is null while there is none, and the returned
 * methods all work on it. A menu is a snapshot of the groups and the language at the moment it is
 * built, so `updateTrayMenu` has to be called after either changes. Clicks leave through the
 * callbacks in the options.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ApplicationAppearanceState, ShutdownState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application, Images, MenuItem, ShellImage, Trays } from '#platform';
import { APP_NAME } from '#shared/app';
import { messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { isDefaultSessionTitle } from '#shared/sessions';
import { textsIn } from '#shared/translations';
import type { TraySessionGroup } from './groups.ts';
import { traySessionTitle } from './title.ts';

export interface TrayOptions {
  state: Pick<ShutdownState, 'tray'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
  application: Pick<Application, 'isPackaged' | 'resourcesPath' | 'quit'>;
  trays: Trays;
  images: Images;
  platform: NodeJS.Platform;
  getGroups(): readonly TraySessionGroup[];
  /** The menu is about to be looked at. */
  refreshSessions(): void;
  restoreMainWindow(): void;
  /** Nothing for "view more". */
  activateSession(sessionId: string | null): void;
  logger: Pick<Logger, 'app'>;
}

/** The icon beside the system's clock, with the sessions that the user may want next. */
export function createTrayIcon(options: TrayOptions) {
  const { state, application, platform, logger, restoreMainWindow, refreshSessions } = options;
  const isMac = platform === 'darwin';

  // macOS has an icon of its own and falls back to the common one when that file is absent.
  function trayIconPath(): string | undefined {
    const names = isMac ? ['tray-icon-mac.png', 'tray-icon.png'] : ['tray-icon.png'];
    return names
      .map((name) => join(application.resourcesPath, 'icons', name))
      .find((path) => existsSync(path));
  }

  function loadIcon(): ShellImage | undefined {
    const { isPackaged: packaged, resourcesPath } = application;
    const iconPath = trayIconPath();
    if (!iconPath) {
      const data = { packaged, resourcesPath };
      logger.app('lifecycle', 'warn', 'tray icon missing', { data });
      return undefined;
    }
    // Fine screens show twice the pixels.
    const image = options.images.fromFile(iconPath, 2);
    // A file that exists may still give no picture, and an empty icon would leave a tray that
    // nobody can see.
    if (image.isEmpty) {
      logger.app('lifecycle', 'warn', 'tray icon could not be loaded', { data: { iconPath } });
      return undefined;
    }
    // A template image leaves the colour to macOS, which fits it to a light or dark menu bar.
    return isMac
      ? image.resize({ width: 18, height: 18 }).asTemplate()
      : image.resize({ width: 16, height: 16 });
  }

  function menu(locale: string): MenuItem[] {
    const { text } = textsIn(resolveLocale(locale));
    // A default title is passed on as a blank one, so that the fallback in the user's language
    // takes its place.
    const titleOf = (title: string) => {
      const label = traySessionTitle(
        isDefaultSessionTitle(title) ? '' : title,
        text('chat.untitledTask'),
      );
      // Outside macOS a single "&" in a menu label marks the access key and is not shown. Doubling
      // comes after the shortening, so the extra signs take no columns and no pair is cut apart.
      return isMac ? label : label.replaceAll('&', '&&');
    };
    const groupItems = ({ kind, sessions, hasMore }: TraySessionGroup): MenuItem[] => [
      { type: 'separator' },
      { label: text(`tray.${kind}`), enabled: false },
      ...sessions.map(({ id, title }) => ({
        label: titleOf(title),
        // The click keeps the id, not the position, so it still means the session the user saw
        // when the groups have changed since.
        click: () => options.activateSession(id),
      })),
      ...(hasMore
        ? [{ label: text('tray.viewMore'), click: () => options.activateSession(null) }]
        : []),
    ];
    return [
      { label: text('tray.open'), click: restoreMainWindow },
      ...options.getGroups().flatMap(groupItems),
      { type: 'separator' },
      { label: text('tray.quit'), click: () => application.quit() },
    ];
  }

  return {
    updateTrayMenu(): void {
      state.tray?.setMenu(menu(state.updaterLocale));
    },

    // Clearing the state is what lets `createTray` make a new tray later.
    removeTray(): void {
      state.tray?.destroy();
      state.tray = null;
    },

    /** Leaves no tray where there is no icon or no place for it: then closing ends the application. */
    createTray(): boolean {
      // False means that no tray was made by this call, which includes the case that one is
      // already there.
      if (state.tray || !options.trays.areShown) return false;
      const icon = loadIcon();
      if (!icon) return false;
      try {
        state.tray = options.trays.create(icon);
      } catch (error) {
        const data = messageOf(error);
        logger.app('lifecycle', 'warn', 'tray icon could not be shown', { data });
        return false;
      }
      const { tray } = state;
      tray.setToolTip(APP_NAME);
      tray.setMenu(menu(state.updaterLocale));
      tray.onDoubleClick(restoreMainWindow);
      // On macOS a click opens the menu. Elsewhere it brings the window back, and the pointer's
      // arrival starts a refresh, so that the menu has a chance to be current before the right
      // click.
      if (isMac) tray.onClick(() => tray.popUpMenu());
      else {
        tray.onClick(restoreMainWindow);
        tray.onPointerEnter(refreshSessions);
        tray.onRightClick(refreshSessions);
      }
      return true;
    },
  };
}
