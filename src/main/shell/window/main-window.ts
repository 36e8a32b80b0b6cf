import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MainEvents, MainProcessState } from '#main/core';
import type { Logger } from '#main/log';
import type {
  Application,
  Dialogs,
  Displays,
  Rectangle,
  ShellWindow,
  Size,
  Theme,
  WindowOptions,
  Windows,
} from '#platform';
import { APP_NAME, MAC_TRAFFIC_LIGHT_POSITION } from '#shared/app';
import { messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { builtinWindowBackground } from '#shared/settings';
import { textsIn } from '#shared/translations';
import type { MenuCommands } from '../menu/menu-commands.ts';
import { createBoundsProbe } from './bounds-probe.ts';
import { keepWithinReach } from './offscreen-recovery.ts';
import { followPlacement, initialPlacement } from './placement.ts';
import {
  applyPageRules,
  bridgeOptions,
  loadRendererPage,
  type RendererPage,
} from './renderer-page.ts';
import { createRendererRecovery } from './renderer-recovery.ts';
import { isOpen } from './window-access.ts';
import { handleWindowKeys } from './window-keys.ts';
import type { WindowPaper } from './window-paper.ts';
import { followWindowState } from './window-pushes.ts';
import { WINDOW_MIN_HEIGHT } from './window-state.ts';
import type { WorkPanelRuntime } from './work-panel.ts';

/** A run that takes pictures of the window for the documentation. */
export type WindowCapture = (run: {
  window: ShellWindow;
  minimumSize: Size;
  /** True while the run gives the window sizes that the user never would. */
  hold(held: boolean): void;
}) => void;

/** A window that is lost sooner than this may be lost again: the next one waits as long. */
const LOSS_COOLDOWN_MS = 5000;

export interface MainWindowOptions {
  state: MainProcessState;
  application: Pick<Application, 'locale' | 'resourcesPath' | 'quit'>;
  windows: Windows;
  displays: Displays;
  theme: Theme;
  dialogs: Dialogs;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  dataDir: string;
  paper: Pick<WindowPaper, 'last'>;
  renderer: RendererPage;
  workPanel: WorkPanelRuntime;
  menuCommands: Pick<MenuCommands, 'resetMenuRendererReady' | 'releaseMenuRenderer'>;
  events: Pick<MainEvents, 'mainWindow'>;
  safeOpenExternal(url: string): Promise<void>;
  showPluginLauncher(): Promise<void>;
  /** Whether the window may close now. When not, what becomes of it is being decided. */
  mayClose(window: ShellWindow): boolean;
  /** The window has gone under the user's eyes, and nobody has closed it. */
  reopen(): void;
  capture: WindowCapture | undefined;
  logger: Pick<Logger, 'app'>;
}

interface OpenedWindow {
  window: ShellWindow;
  /** The place in which the window was meant to open; nothing when the system chose. */
  restoredBounds: Rectangle | undefined;
  /** Its end is decided. */
  windowCloseAccepted: boolean;
  /** Its page could not be loaded. */
  hasFailed: boolean;
  /** When its page had loaded. */
  loadedAt: number;
  /** Whether it still is the main window, with a page. */
  isLiveWindow(): boolean;
}

export function createMainWindowFactory(options: MainWindowOptions) {
  const { state, application, platform, env, renderer, workPanel, menuCommands, logger } = options;
  const isMac = platform === 'darwin';
  const recoverRendererAfterGone = createRendererRecovery({ logger });
  let wasLostSoon = false;

  function windowsIconPath(): string | undefined {
    const path = join(application.resourcesPath, 'icons', 'app-icon.ico');
    return platform === 'win32' && existsSync(path) ? path : undefined;
  }

  /** The background until the page has painted, and on macOS always behind it. */
  const paper = (): Partial<WindowOptions> =>
    isMac
      ? { vibrancy: 'sidebar', transparent: true, backgroundColor: '#00000000' }
      : {
          backgroundColor:
            options.paper.last() ??
            builtinWindowBackground(options.theme.isDark ? 'dark' : 'light'),
        };

  function openWindow(): OpenedWindow {
    const { bounds, size, minimumSize, isMaximized } = initialPlacement(options);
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
    const startsMaximized = env.WEXA_DESKTOP_START_MAXIMIZED === '1' && !isMac;
    // A run that takes pictures chooses the size itself.
    if (startsMaximized || (isMaximized && !options.capture)) window.maximize();
    const opened: OpenedWindow = {
      window,
      restoredBounds: bounds,
      windowCloseAccepted: false,
      hasFailed: false,
      loadedAt: Number.POSITIVE_INFINITY,
      isLiveWindow: () => !opened.hasFailed && state.mainWindow === window && isOpen(window),
    };
    return opened;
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

  /** Keeps the page where it is, and brings it back when its process has ended. */
  function followPage(opened: OpenedWindow): void {
    const { window } = opened;
    const { page } = window;
    applyPageRules({
      window,
      renderer,
      safeOpenExternal: options.safeOpenExternal,
      blocked: (url) =>
        logger.app('diagnostics', 'warn', 'blocked navigation attempt', { data: { url } }),
    });
    page.onLoadStarted(() => {
      state.notificationViewingSessionId = null;
      if (state.mainWindow === window) menuCommands.resetMenuRendererReady(window);
    });
    page.onGone((details) => {
      state.notificationViewingSessionId = null;
      recoverRendererAfterGone({
        ...details,
        isWanted: () => opened.isLiveWindow() && !state.quitting && !opened.windowCloseAccepted,
        reload: () => page.reload(),
      });
    });
  }

  /** Keeps the window in its place and within reach, from its first showing to its end. */
  function followWindow(opened: OpenedWindow): void {
    const { window, isLiveWindow } = opened;
    const recovery = keepWithinReach({
      window,
      probe: createBoundsProbe(env.WEXA_DESKTOP_BOUNDS_PROBE),
      platform,
      isLiveWindow,
      moveTo(place) {
        state.workPanelUserMovePending = false;
        placement.moveTo(place);
      },
    });
    const { isRecovering } = recovery;
    const placement = followPlacement({
      window,
      restoredBounds: opened.restoredBounds,
      state,
      workPanel,
      displays: options.displays,
      dataDir: options.dataDir,
      platform,
      isLiveWindow,
      isRecovering,
    });
    followWindowState({
      window,
      state,
      isMac,
      canHide: options.windows.canHide,
      refit: placement.refitWindowToWorkArea,
    });

    let wasVisible = false;
    window.onShow(() => {
      wasVisible = true;
    });
    window.onHide(() => {
      wasVisible = false;
    });
    window.onReadyToShow(() => {
      if (!isLiveWindow()) return;
      window.show();
      window.focus();
      recovery.shown();
      const width = workPanel.workPanelMinimumWindowWidth();
      const minimumSize = { width, height: WINDOW_MIN_HEIGHT };
      options.capture?.({ window, minimumSize, hold: recovery.hold });
    });
    window.onClose(({ refuse }) => {
      placement.persistNormalWindowState();
      if (opened.hasFailed || options.mayClose(window)) opened.windowCloseAccepted = true;
      else refuse();
    });
    window.onClosed(() => {
      placement.dispose();
      recovery.dispose();
      menuCommands.releaseMenuRenderer(window);
      if (state.mainWindow !== window) return;
      const stoodMs = performance.now() - opened.loadedAt;
      // One that never loaded is missed by whoever opens it.
      const isMissed =
        window.isLost &&
        !opened.windowCloseAccepted &&
        wasVisible &&
        !state.quitting &&
        stoodMs >= 0;
      state.mainWindow = null;
      options.events.mainWindow.emit(null);
      if (!isMac) state.pluginLauncherWindow?.close();
      if (!isMissed) return;
      logger.app('lifecycle', 'warn', 'main window was lost', { data: { stoodMs } });
      wasLostSoon = stoodMs < LOSS_COOLDOWN_MS;
      options.reopen();
    });
  }

  /**
   * Opens the main window and settles once its page has loaded. When that fails, the user is told,
   * and the window is gone.
   */
  return async function createWindow(): Promise<ShellWindow> {
    if (wasLostSoon) await new Promise((resolve) => setTimeout(resolve, LOSS_COOLDOWN_MS));
    wasLostSoon = false;
    await options.displays.whenKnown();
    const opened = openWindow();
    const { window } = opened;
    state.notificationViewingSessionId = null;
    state.mainWindow = window;
    menuCommands.resetMenuRendererReady(window);
    followWindow(opened);
    followPage(opened);
    handleWindowKeys({
      window,
      application,
      state,
      platform,
      showPluginLauncher: options.showPluginLauncher,
      logger,
    });
    options.events.mainWindow.emit(window);

    try {
      await loadRendererPage(window.page, renderer);
    } catch (error) {
      // The browser's own error page is hidden from the user.
      opened.hasFailed = true;
      window.hide();
      if (!window.isDestroyed) await reportFailure(error);
      window.destroy();
      throw error;
    }
    opened.loadedAt = performance.now();
    const { devTools } = window.page;
    if (renderer.developmentAddress && env.WEXA_DESKTOP_DEVTOOLS === '1') devTools.open();
    return window;
  };
}
