import { join } from 'node:path';
import process from 'node:process';
import type { IpcRegistrar, MainEvents, MainProcessState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import type { Shell } from '#platform';
import { messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { AppSettings } from '#shared/settings';
import { createAppearance, type ThemedPlugins } from './appearance.ts';
import { createTaskbarUnreadBadge } from './badge/unread-badge.ts';
import { createCloseBehaviorRuntime } from './close-behavior.ts';
import { createLauncher } from './launcher/launcher.ts';
import { createShellShortcuts } from './launcher/shortcuts.ts';
import { type ApplicationMenuOptions, installApplicationMenu } from './menu/application-menu.ts';
import { createMenuCommands } from './menu/menu-commands.ts';
import { createMenuSettings } from './menu-settings.ts';
import { createPowerSaveBlockerController } from './power-blockers.ts';
import { createTrayActivation } from './tray/activation.ts';
import { createTraySessions } from './tray/sessions.ts';
import { createTrayIcon } from './tray/tray.ts';
import {
  createMainWindowFactory,
  type MainWindowOptions,
  type WindowCapture,
} from './window/main-window.ts';
import { createNativeActions } from './window/native-actions.ts';
import type { RendererPage } from './window/renderer-page.ts';
import { createWindowAccess, isOpen } from './window/window-access.ts';
import { registerWindowIpc } from './window/window-commands.ts';
import { WINDOW_MIN_WIDTH } from './window/window-state.ts';
import { createWorkPanelRuntime } from './window/work-panel.ts';

export interface ApplicationLifecycleOptions {
  shell: Shell;
  state: MainProcessState;
  dataDir: string;
  isDevelopmentBuild: boolean;
  renderer: RendererPage;
  logger: Pick<Logger, 'app'>;
  getHost(): HostClient | null;
  /** The sessions in which a turn runs. */
  getRunningSessionIds(): Iterable<string>;
  /** The main window has a page that listens, be it the first or one after a reload. */
  onPageReady(): void;
  events: MainEvents;
  sendToRenderer: SendToRenderer;
  safeOpenExternal(url: string): Promise<void>;
  refreshReleaseNotes(): void;
  plugins: ThemedPlugins;
  /** To every panel and view of plugins. */
  broadcastPluginPanelEvent(event: string, payload: unknown): void;
  browserHost: MainWindowOptions['browserHost'];
  pluginViews: MainWindowOptions['pluginViews'];
  capture?: WindowCapture | undefined;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

/**
 * All that the user sees of the application outside its page: the main window and what closing it
 * means, the tray, the menus, the launcher, the badge, and the settings that these follow.
 */
export function createApplicationLifecycle({
  shell,
  env = process.env,
  platform = process.platform,
  capture,
  ...options
}: ApplicationLifecycleOptions) {
  const { application } = shell;
  const { state, logger, isDevelopmentBuild } = options;
  const common = { ...shell, ...options, env, platform, isQuitting: () => state.quitting };

  const access = createWindowAccess({ ...common, createWindow: () => createWindow() });
  const { ensureWindow, restoreMainWindow, toggleMainWindow, hasVisibleWindow } = access;
  const actions = createNativeActions({
    restoreMainWindow,
    toggleMainWindow,
    getMainWindow: () => state.mainWindow,
  });
  const menuCommands = createMenuCommands({ ...common, ensureWindow });

  const taskbarUnreadBadge = createTaskbarUnreadBadge(common);
  const traySessions = createTraySessions({ ...common, onChanged: () => tray.updateTrayMenu() });
  const tray = createTrayIcon({
    ...common,
    restoreMainWindow,
    getGroups: traySessions.getGroups,
    refreshSessions: traySessions.refresh,
    activateSession: createTrayActivation({
      ...common,
      traySessions,
      ensureWindow,
      waitForMenuRenderer: menuCommands.waitForMenuRenderer,
    }),
  });

  function createTray(): void {
    if (!tray.createTray()) return;
    traySessions.refresh();
    taskbarUnreadBadge.refresh();
    taskbarUnreadBadge.replay();
  }

  // A panel may start after the application, or end before it.
  shell.trays.onShownChange(() => {
    if (!shell.trays.areShown) tray.removeTray();
    else if (!state.quitting) createTray();
  });

  const { applyCloseBehavior, confirmQuitDialog, mayClose } = createCloseBehaviorRuntime({
    ...common,
    createTray,
  });
  const { prewarmPluginLauncher, showPluginLauncher, togglePluginLauncher } =
    createLauncher(common);
  const shortcuts = createShellShortcuts({ ...common, togglePluginLauncher, toggleMainWindow });

  const workPanel = createWorkPanelRuntime({ state, windowMinWidth: WINDOW_MIN_WIDTH });
  const createWindow = createMainWindowFactory({
    ...common,
    workPanel,
    menuCommands,
    showPluginLauncher,
    mayClose,
    reopen() {
      ensureWindow().catch((error) => {
        logger.app('lifecycle', 'error', 'main window could not be opened again', {
          data: messageOf(error),
        });
        application.quit();
      });
    },
    capture,
  });

  const installMenu = (menu: Partial<ApplicationMenuOptions>) =>
    installApplicationMenu(shell.menus, {
      ...menu,
      platform,
      dispatch: menuCommands.dispatchApplicationMenuCommand,
      dispatchNative: actions.dispatchNativeMenuAction,
    });
  const appearance = createAppearance(common);
  const applyApplicationMenuSettings = createMenuSettings({
    ...common,
    systemLocale: application.locale,
    applyAppThemePreference: appearance.applyAppThemePreference,
    applyShortcuts(keybindings) {
      shortcuts.applyPluginLauncherShortcut(keybindings);
      shortcuts.applyToggleWindowShortcut(keybindings);
    },
    installMenus(menu) {
      installMenu(menu);
      tray.updateTrayMenu();
    },
  });

  const powerBlocker = (word: string, kind: 'prevent-display-sleep' | 'prevent-app-suspension') =>
    createPowerSaveBlockerController(shell.power, kind, (operation, error) => {
      const message = `power blocker ${word} ${operation} failed`;
      logger.app('lifecycle', 'warn', message, { data: messageOf(error) });
    });
  const displayBlocker = powerBlocker('display', 'prevent-display-sleep');
  const systemBlocker = powerBlocker('system', 'prevent-app-suspension');

  return {
    ensureWindow,
    restoreMainWindow,
    hasVisibleWindow,
    createTray,
    confirmQuitDialog,
    prewarmPluginLauncher,
    togglePluginLauncher,
    applyApplicationMenuSettings,
    flushPendingApplicationMenuCommands: menuCommands.flushPendingApplicationMenuCommands,
    applyPluginLauncherShortcut: shortcuts.applyPluginLauncherShortcut,
    applyToggleWindowShortcut: shortcuts.applyToggleWindowShortcut,
    tellHostLauncherBinding: shortcuts.tellHostLauncherBinding,
    hostGlobalShortcutBindings: shortcuts.hostGlobalShortcutBindings,
    applyAppThemePreference: appearance.applyAppThemePreference,
    resolveAppearance: appearance.resolveAppearance,
    broadcastAppearance: appearance.broadcastAppearance,

    /** The menu bar until the settings are read. */
    installFirstApplicationMenu: () => installMenu({ locale: application.locale }),

    registerIpc: (registrar: IpcRegistrar) =>
      registerWindowIpc(registrar, {
        ...common,
        workPanel,
        traySessions,
        applyCloseBehavior,
        markMenuRendererReady(window) {
          const isReady = menuCommands.markMenuRendererReady(window);
          if (isReady) options.onPageReady();
          return isReady;
        },
        executeNativeMenuAction: actions.executeNativeMenuAction,
      }),

    applyDeveloperMode({ developerMode }: AppSettings): void {
      const isOn = developerMode === true;
      if (isOn === state.developerMode) return;
      state.developerMode = isOn;
      const window = state.mainWindow;
      if (!isOn && isOpen(window)) window.page.devTools.close();
    },

    applyPreventScreenSleep: ({ preventScreenSleep }: AppSettings) =>
      displayBlocker.setEnabled(preventScreenSleep === true),
    applyKeepAwakeWhileRunning: ({ keepAwakeWhileRunning }: AppSettings) =>
      systemBlocker.setEnabled(keepAwakeWhileRunning === true),
    disposePowerSaveBlockers(): void {
      displayBlocker.dispose();
      systemBlocker.dispose();
    },

    /** macOS shows the runtime's own icon for an application that runs from its sources. */
    applyDevelopmentBranding(): void {
      if (platform !== 'darwin' || !isDevelopmentBuild || !application.dock) return;
      const iconPath = join(application.resourcesPath, 'icons', 'icon_1024.png');
      const icon = shell.images.fromFile(iconPath);
      if (!icon.isEmpty) application.dock.setIcon(icon);
      else {
        logger.app('lifecycle', 'warn', 'development dock icon missing', { data: { iconPath } });
      }
    },
  };
}

export type ApplicationLifecycle = ReturnType<typeof createApplicationLifecycle>;
