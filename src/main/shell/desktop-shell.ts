import { join } from 'node:path';
import process from 'node:process';
import type { Contributions } from '#main/contributions';
import type {
  Appearance,
  Backends,
  Ends,
  IpcRegistrar,
  MainEvents,
  MainProcessState,
  SendToRenderer,
} from '#main/core';
import type { Logger } from '#main/log';
import type { Shell } from '#platform';
import type { SessionRecord } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { KeybindingOverrides } from '#shared/keys';
import type { AppSettings } from '#shared/settings';
import { createAppearance } from './appearance.ts';
import { createTaskbarUnreadBadge } from './badge/unread-badge.ts';
import { createCloseBehaviorRuntime } from './close-behavior.ts';
import { Delay } from './delay.ts';
import { fileDialogTexts } from './file-dialog-texts.ts';
import { createLauncher } from './launcher/launcher.ts';
import { createShellShortcuts } from './launcher/shortcuts.ts';
import { type ApplicationMenuOptions, installApplicationMenu } from './menu/application-menu.ts';
import { createMenuCommands } from './menu/menu-commands.ts';
import { createMenuSettings } from './menu-settings.ts';
import { createPowerSaveBlockerController } from './power-blockers.ts';
import { createTrayActivation } from './tray/activation.ts';
import { createTraySessions, type TraySessions } from './tray/sessions.ts';
import { createTrayIcon } from './tray/tray.ts';
import { createMainWindowFactory, type WindowCapture } from './window/main-window.ts';
import { createNativeActions } from './window/native-actions.ts';
import type { RendererPage } from './window/renderer-page.ts';
import { registerWindowIpc } from './window/requests.ts';
import { createWindowAccess, isOpen } from './window/window-access.ts';
import { createWindowPaper } from './window/window-paper.ts';
import { WINDOW_MIN_WIDTH } from './window/window-state.ts';
import { createWorkPanelRuntime } from './window/work-panel.ts';

/** A panel that only starts anew is back sooner. After that, a window in the tray is out of reach. */
const TRAY_LOSS_MS = 10_000;

export interface DesktopShellOptions {
  shell: Shell;
  state: MainProcessState;
  dataDir: string;
  isDevelopmentBuild: boolean;
  renderer: RendererPage;
  logger: Pick<Logger, 'app'>;
  backends: Backends;
  /** The sessions in which a turn runs. */
  getRunningSessionIds(): Iterable<string>;
  getRemoteSessions(): SessionRecord[];
  /** The main window has a page that listens, be it the first or one after a reload. */
  onPageReady(): void;
  events: MainEvents;
  /** The tray and what keeps the system awake go with it. */
  ends: Pick<Ends, 'add'>;
  sendToRenderer: SendToRenderer;
  safeOpenExternal(url: string): Promise<void>;
  refreshReleaseNotes(): void;
  /** The themes of plugins are among those to choose from. */
  contributions: Pick<Contributions, 'find'>;
  capture?: WindowCapture | undefined;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

/**
 * All that the user sees of the application outside its page: the main window and what closing it
 * means, the tray, the menus, the launcher, the badge, and the settings that these follow.
 */
export interface DesktopShell {
  /** Opens the main window unless there is one. */
  ensureWindow(): Promise<unknown>;
  /** Brings the main window to the front, and opens it if need be. */
  restoreMainWindow(): void;
  /** The same for what its page is to be told next: true when that listens. */
  showPage(): Promise<boolean>;
  hasVisibleWindow(): boolean;
  /** Whether the user has put the session away. The page's sidebar says so. */
  isArchived: TraySessions['isArchived'];
  /** Does nothing where the system has no place for one. */
  createTray(): void;
  /** Asks the user whether the application may end, if they want to be asked. */
  confirmQuitDialog(newVersion?: string): Promise<boolean>;
  /** Makes the launcher's window ahead of its first use: for who has plugins that it can open. */
  prewarmPluginLauncher(): void;
  togglePluginLauncher(): Promise<void>;
  /** A new host-core knows of no shortcut: call this after every handshake. */
  tellHostLauncherBinding(): void;
  /** The shortcuts that no plugin can have. */
  hostGlobalShortcutBindings(): string[];

  /** The menu bar until the settings are read. */
  installFirstApplicationMenu(): void;
  /** Does what was chosen in menus before there was a page. */
  flushPendingApplicationMenuCommands(): void;
  /** macOS shows the runtime's own icon for an application that runs from its sources. */
  applyDevelopmentBranding(): void;

  /** Each takes all settings, and lets the desktop follow those that its name says. */
  applyApplicationMenuSettings(settings: AppSettings): void;
  applyDeveloperMode(settings: AppSettings): void;
  applyPreventScreenSleep(settings: AppSettings): void;
  applyKeepAwakeWhileRunning(settings: AppSettings): void;
  /** Without the user's own key bindings, the default ones. */
  applyPluginLauncherShortcut(keybindings?: KeybindingOverrides): void;
  applyToggleWindowShortcut(keybindings?: KeybindingOverrides): void;
  applyAppThemePreference(preference: unknown): void;

  /** The application's looks, as plugins learn them. */
  resolveAppearance(): Appearance;
  /** Announces them, unless they are known already. */
  broadcastAppearance(): void;

  /** Registers the requests about the window, its menus and the tray. */
  registerIpc(registrar: IpcRegistrar): void;
}

export function createDesktopShell({
  shell,
  env = process.env,
  platform = process.platform,
  capture,
  ...options
}: DesktopShellOptions): DesktopShell {
  const { application, windows, displays, theme, dialogs, images, menus } = shell;
  const { state, dataDir, renderer, logger, backends, events, ends } = options;
  const { sendToRenderer, safeOpenExternal } = options;
  const isQuitting = () => state.quitting;

  // The main window, and the ways to it.
  const access = createWindowAccess({
    state,
    windows,
    dialogs,
    logger,
    createWindow: () => createWindow(),
  });
  const { ensureWindow, restoreMainWindow, toggleMainWindow, hasVisibleWindow } = access;
  const actions = createNativeActions({
    restoreMainWindow,
    toggleMainWindow,
    getMainWindow: () => state.mainWindow,
  });
  const menuCommands = createMenuCommands({ state, logger, sendToRenderer, ensureWindow });

  // Signs of the sessions on the desktop.
  const taskbarUnreadBadge = createTaskbarUnreadBadge({
    state,
    events,
    application,
    images,
    platform,
    backends,
    isQuitting,
    logger,
  });
  const traySessions = createTraySessions({
    events,
    backends,
    getRunningSessionIds: options.getRunningSessionIds,
    getRemoteSessions: options.getRemoteSessions,
    isQuitting,
    onChanged: () => tray.updateTrayMenu(),
    logger,
  });
  const tray = createTrayIcon({
    state,
    application,
    trays: shell.trays,
    images,
    platform,
    restoreMainWindow,
    getGroups: traySessions.getGroups,
    refreshSessions: traySessions.refresh,
    activateSession: createTrayActivation({
      state,
      ensureWindow,
      waitForMenuRenderer: menuCommands.waitForMenuRenderer,
      traySessions,
      sendToRenderer,
      logger,
    }),
    logger,
  });
  ends.add('withdrawing from the desktop', tray.removeTray);

  function createTray(): void {
    if (!tray.createTray()) return;
    traySessions.refresh();
    taskbarUnreadBadge.refresh();
    taskbarUnreadBadge.replay();
  }

  const leaveLostTray = new Delay(TRAY_LOSS_MS, () => {
    if (!state.quitting && !hasVisibleWindow()) restoreMainWindow();
  });
  // A panel may start after the application, or end before it.
  shell.trays.onShownChange(() => {
    leaveLostTray.stop();
    if (!shell.trays.areShown) {
      tray.removeTray();
      leaveLostTray.start();
    } else if (!state.quitting) createTray();
  });

  const { applyCloseBehavior, confirmQuitDialog, mayClose } = createCloseBehaviorRuntime({
    state,
    windows,
    dataDir,
    platform,
    dialogs,
    application,
    createTray,
    events,
    getRunningSessionIds: options.getRunningSessionIds,
    logger,
  });
  const { prewarmPluginLauncher, showPluginLauncher, togglePluginLauncher } = createLauncher({
    state,
    application,
    windows,
    displays,
    platform,
    renderer,
    safeOpenExternal,
    logger,
  });
  const shortcuts = createShellShortcuts({
    state,
    shortcuts: shell.shortcuts,
    application,
    platform,
    backends,
    togglePluginLauncher,
    toggleMainWindow,
    logger,
  });

  const workPanel = createWorkPanelRuntime({ state, windowMinWidth: WINDOW_MIN_WIDTH });
  const paper = createWindowPaper(dataDir);
  const createWindow = createMainWindowFactory({
    state,
    application,
    windows,
    displays,
    theme,
    dialogs,
    platform,
    env,
    dataDir,
    paper,
    renderer,
    workPanel,
    menuCommands,
    events,
    safeOpenExternal,
    showPluginLauncher,
    mayClose,
    reopen() {
      ensureWindow().catch((error) => {
        logger.app('lifecycle', 'error', 'main window could not be opened again', {
          data: messageOf(error),
        });
        // Without a window, nobody can answer the question.
        state.quitConfirmed = true;
        application.quit();
      });
    },
    capture,
    logger,
  });

  // Parts that follow the settings.
  const installMenu = (menu: Partial<ApplicationMenuOptions>) => {
    dialogs.setTexts(fileDialogTexts(menu.locale));
    installApplicationMenu(menus, {
      ...menu,
      platform,
      dispatch: menuCommands.dispatchApplicationMenuCommand,
      dispatchNative: actions.dispatchNativeMenuAction,
    });
  };
  const appearance = createAppearance({
    state,
    events,
    theme,
    platform,
    contributions: options.contributions,
  });
  const applyApplicationMenuSettings = createMenuSettings({
    state,
    systemLocale: application.locale,
    backends,
    events,
    refreshReleaseNotes: options.refreshReleaseNotes,
    applyAppThemePreference: appearance.applyAppThemePreference,
    applyDialogLook: dialogs.setLook,
    applyShortcuts(keybindings) {
      shortcuts.applyPluginLauncherShortcut(keybindings);
      shortcuts.applyToggleWindowShortcut(keybindings);
    },
    installMenus(menu) {
      installMenu(menu);
      tray.updateTrayMenu();
    },
  });

  function powerBlocker(word: string, kind: 'prevent-display-sleep' | 'prevent-app-suspension') {
    const blocker = createPowerSaveBlockerController(shell.power, kind, (operation, error) => {
      const message = `power blocker ${word} ${operation} failed`;
      logger.app('lifecycle', 'warn', message, { data: messageOf(error) });
    });
    ends.add('withdrawing from the desktop', () => blocker.dispose());
    return blocker;
  }
  const displayBlocker = powerBlocker('display', 'prevent-display-sleep');
  const systemBlocker = powerBlocker('system', 'prevent-app-suspension');

  return {
    ensureWindow,
    restoreMainWindow,
    showPage: menuCommands.showPage,
    hasVisibleWindow,
    isArchived: traySessions.isArchived,
    createTray,
    confirmQuitDialog,
    prewarmPluginLauncher,
    togglePluginLauncher,
    tellHostLauncherBinding: shortcuts.tellHostLauncherBinding,
    hostGlobalShortcutBindings: shortcuts.hostGlobalShortcutBindings,

    installFirstApplicationMenu: () => installMenu({ locale: application.locale }),
    flushPendingApplicationMenuCommands: menuCommands.flushPendingApplicationMenuCommands,
    applyDevelopmentBranding(): void {
      if (platform !== 'darwin' || !options.isDevelopmentBuild || !application.dock) return;
      const iconPath = join(application.resourcesPath, 'icons', 'icon_1024.png');
      const icon = images.fromFile(iconPath);
      if (!icon.isEmpty) application.dock.setIcon(icon);
      else {
        logger.app('lifecycle', 'warn', 'development dock icon missing', { data: { iconPath } });
      }
    },

    applyApplicationMenuSettings,
    applyDeveloperMode({ developerMode }) {
      const isOn = developerMode === true;
      if (isOn === state.developerMode) return;
      state.developerMode = isOn;
      const window = state.mainWindow;
      if (!isOn && isOpen(window)) window.page.devTools.close();
    },
    applyPreventScreenSleep: ({ preventScreenSleep }) =>
      displayBlocker.setEnabled(preventScreenSleep === true),
    applyKeepAwakeWhileRunning: ({ keepAwakeWhileRunning }) =>
      systemBlocker.setEnabled(keepAwakeWhileRunning === true),
    applyPluginLauncherShortcut: shortcuts.applyPluginLauncherShortcut,
    applyToggleWindowShortcut: shortcuts.applyToggleWindowShortcut,
    applyAppThemePreference: appearance.applyAppThemePreference,
    resolveAppearance: appearance.resolveAppearance,
    broadcastAppearance: appearance.broadcastAppearance,

    registerIpc: (registrar) =>
      registerWindowIpc(registrar, {
        state,
        windows,
        platform,
        workPanel,
        traySessions,
        markMenuRendererReady(window) {
          const isReady = menuCommands.markMenuRendererReady(window);
          if (isReady) options.onPageReady();
          return isReady;
        },
        executeNativeMenuAction: actions.executeNativeMenuAction,
        applyCloseBehavior,
        paper,
      }),
  };
}
