import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MainProcessState } from '#main/core';
import type { Logger } from '#main/log';
import type {
  Application,
  Dialogs,
  Displays,
  KeyPress,
  Refusable,
  ShellWindow,
  Theme,
  WindowOptions,
  Windows,
} from '#platform';
import { APP_NAME, MAC_TRAFFIC_LIGHT_POSITION } from '#shared/app';
import { messageOf } from '#shared/errors';
import { IPC, type WindowPushes } from '#shared/ipc';
import { resolveLocale } from '#shared/locales';
import { builtinWindowBackground } from '#shared/settings';
import { textsIn } from '#shared/texts';
import type { MenuCommands } from '../menu/menu-commands.ts';
import { createBoundsProbe } from './bounds-probe.ts';
import { followPlacement, initialPlacement } from './placement.ts';
import {
  applyPageRules,
  bridgeOptions,
  loadRendererPage,
  type RendererPage,
} from './renderer-page.ts';
import { createRendererRecovery } from './renderer-recovery.ts';
import { keepWithinReach } from './rescue.ts';
import { isOpen } from './window-access.ts';
import type { WorkPanelRuntime } from './work-panel.ts';

/** Draws pages of others over the main window, and follows it when it is made anew. */
export interface WindowGuest {
  setWindow(window: ShellWindow | null): void;
}

/** A run that takes pictures of the window for the documentation. */
export type WindowCapture = (run: {
  window: ShellWindow;
  minimumWidth: number;
  /** True while the run gives the window sizes that the user never would. */
  hold(held: boolean): void;
}) => void;

export interface MainWindowOptions {
  state: MainProcessState;
  application: Pick<Application, 'locale' | 'resourcesPath'>;
  windows: Windows;
  displays: Displays;
  theme: Theme;
  dialogs: Dialogs;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  dataDir: string;
  renderer: RendererPage;
  workPanel: WorkPanelRuntime;
  menuCommands: Pick<MenuCommands, 'resetMenuRendererReady' | 'releaseMenuRenderer'>;
  browserHost: WindowGuest & { disposeGuest(): void };
  pluginViews: WindowGuest;
  safeOpenExternal(url: string): Promise<void>;
  showPluginLauncher(): Promise<void>;
  /** Whether the window may close now. When not, what becomes of it is being decided. */
  mayClose(window: ShellWindow): boolean;
  capture: WindowCapture | undefined;
  logger: Pick<Logger, 'app'>;
}

export function createMainWindowFactory(options: MainWindowOptions) {
  const { state, application, platform, env, renderer, workPanel, menuCommands, logger } = options;
  const isMac = platform === 'darwin';
  const recoverRendererAfterGone = createRendererRecovery({ logger });

  function windowsIconPath(): string | undefined {
    const path = join(application.resourcesPath, 'icons', 'app-icon.ico');
    return platform === 'win32' && existsSync(path) ? path : undefined;
  }

  /** What shows until the page has painted, and on macOS always behind it. */
  const paper = (): Partial<WindowOptions> =>
    isMac
      ? { vibrancy: 'sidebar', transparent: true, backgroundColor: '#00000000' }
      : { backgroundColor: builtinWindowBackground(options.theme.isDark ? 'dark' : 'light') };

  function openWindow(): { window: ShellWindow; bounds: ShellWindow['bounds'] | undefined } {
    const { bounds, size, minimumSize } = initialPlacement(options);
    const iconPath = windowsIconPath();
    const window = options.windows.create({
      title: APP_NAME,
      size,
      minimumSize,
      ...(bounds && { position: { x: bounds.x, y: bounds.y } }),
      show: false,
      page: bridgeOptions(renderer, application.locale),
      frame: 'hidden',
      buttonPosition: MAC_TRAFFIC_LIGHT_POSITION,
      ...paper(),
      ...(iconPath && { iconPath }),
    });
    return { window, bounds };
  }

  /** The keys that belong to the window, whatever the page would do with them. */
  function handleKey(window: ShellWindow, key: Refusable & KeyPress): void {
    const { type, code, alt, control, meta, shift } = key;
    if (type !== 'down') return;
    const isAltSpace = code === 'Space' && alt && !control && !meta && !shift;
    const isLauncher =
      platform === 'win32' && state.pluginLauncherBinding === 'Alt+Space' && isAltSpace;
    const isDevTools =
      state.developerMode && (code === 'F12' || (!isMac && code === 'KeyI' && control && shift));
    if (isLauncher) {
      key.refuse();
      options.showPluginLauncher().catch((error) => {
        logger.app('diagnostics', 'error', 'plugin launcher shortcut failed', {
          data: messageOf(error),
        });
      });
    } else if (isDevTools) {
      key.refuse();
      const { devTools } = window.page;
      if (devTools.isOpen) devTools.close();
      else devTools.open();
    }
  }

  /** Tells the page what its own title bar has to show, and fits the window when it is back. */
  function followState(window: ShellWindow, refit: () => void): void {
    const push = <Key extends keyof WindowPushes>(key: Key, payload: WindowPushes[Key]) => {
      if (!window.isDestroyed && !window.page.isDestroyed) {
        window.page.send(IPC.event[key], payload);
      }
    };
    const pushFullScreen = () => push('windowFullScreen', { fullScreen: window.isFullScreen });
    let { isMaximized, isFullScreen } = window;
    window.onStateChange(() => {
      if (window.isMinimized) {
        if (isMac && !state.quitting && state.tray) window.hide();
        return;
      }
      const before = { isMaximized, isFullScreen };
      ({ isMaximized, isFullScreen } = window);
      if (isFullScreen !== before.isFullScreen) pushFullScreen();
      if (isMaximized !== before.isMaximized && !isMac) {
        push('windowMaximized', { maximized: isMaximized });
      }
      if ((before.isFullScreen && !isFullScreen) || (before.isMaximized && !isMaximized)) refit();
    });
    window.page.onLoadFinished(pushFullScreen);
  }

  /** Says why there is no window, rather than leave the user without a sign of life. */
  async function reportFailure(error: unknown): Promise<void> {
    const { text } = textsIn(resolveLocale(state.updaterLocale));
    await options.dialogs
      .messageBox({
        type: 'error',
        title: APP_NAME,
        message: text('startup.stalledTitle'),
        detail: messageOf(error),
        buttons: [text('common.close')],
      })
      .catch(() => {});
  }

  /**
   * Opens the main window and settles once its page has loaded. When that fails, the user is told,
   * and the window is gone.
   */
  return async function createWindow(): Promise<ShellWindow> {
    state.notificationViewingSessionId = null;
    const { window, bounds } = openWindow();
    const { page } = window;
    state.mainWindow = window;
    let windowCloseAccepted = false;
    let hasFailed = false;
    const isLive = () => !hasFailed && state.mainWindow === window && isOpen(window);

    menuCommands.resetMenuRendererReady(window);
    if (env.WEXA_DESKTOP_START_MAXIMIZED === '1' && !isMac) window.maximize();

    const rescue = keepWithinReach({
      window,
      probe: createBoundsProbe(env.WEXA_DESKTOP_BOUNDS_PROBE),
      platform,
      isLive,
      moveTo(place) {
        state.workPanelUserMovePending = false;
        placement.moveTo(place);
      },
    });
    const placement = followPlacement({
      ...options,
      window,
      restoredBounds: bounds,
      isLive,
      isRescuing: rescue.isRescuing,
    });

    applyPageRules({
      window,
      renderer,
      safeOpenExternal: options.safeOpenExternal,
      blocked: (url) =>
        logger.app('diagnostics', 'warn', 'blocked navigation attempt', { data: { url } }),
    });
    followState(window, placement.refitWindowToWorkArea);
    page.onKey((key) => handleKey(window, key));
    page.onLoadStarted(() => {
      options.browserHost.disposeGuest();
      state.notificationViewingSessionId = null;
      if (state.mainWindow === window) menuCommands.resetMenuRendererReady(window);
    });
    page.onGone((details) => {
      state.notificationViewingSessionId = null;
      recoverRendererAfterGone({
        ...details,
        isWanted: () => isLive() && !state.quitting && !windowCloseAccepted,
        reload: () => page.reload(),
      });
    });

    window.onReadyToShow(() => {
      if (!isLive()) return;
      window.show();
      window.focus();
      rescue.shown();
      options.capture?.({
        window,
        minimumWidth: workPanel.workPanelMinimumWindowWidth(),
        hold: rescue.hold,
      });
    });
    window.onClose(({ refuse }) => {
      placement.persistNormalWindowState();
      if (hasFailed || options.mayClose(window)) windowCloseAccepted = true;
      else refuse();
    });
    window.onClosed(() => {
      placement.dispose();
      rescue.dispose();
      menuCommands.releaseMenuRenderer(window);
      if (state.mainWindow !== window) return;
      state.mainWindow = null;
      options.browserHost.setWindow(null);
      options.pluginViews.setWindow(null);
      if (!isMac) state.pluginLauncherWindow?.close();
    });
    options.browserHost.setWindow(window);
    options.pluginViews.setWindow(window);

    try {
      await loadRendererPage(page, renderer);
    } catch (error) {
      // What the browser shows in the page's place is nothing for the user.
      hasFailed = true;
      window.hide();
      if (!window.isDestroyed) await reportFailure(error);
      window.destroy();
      throw error;
    }
    if (renderer.developmentAddress && env.WEXA_DESKTOP_DEVTOOLS === '1') page.devTools.open();
    return window;
  };
}
