import type { Rectangle, ShellWindow, TrayIcon } from '#platform';
import type { AppMenuCommand } from '#shared/app';
import type { CloseBehavior } from '#shared/ipc';
import type { KeybindingOverrides } from '#shared/keys';
import { DEFAULT_PALETTE_ID, type PaletteId } from '#shared/settings';

/** The plugin launcher's window and the two shortcuts that work everywhere. */
export interface LauncherState {
  pluginLauncherWindow: ShellWindow | null;
  /** The one creation that runs, shared by everyone who asks meanwhile. */
  pluginLauncherCreationPromise: Promise<ShellWindow> | null;
  /** As registered with the system; null while it has none. */
  pluginLauncherAccelerator: string | null;
  toggleWindowAccelerator: string | null;
  pluginLauncherBinding: string | null;
}

/** Room that is held for the work panel on the right of a window. */
export interface WorkPanelReservation {
  width: number;
  /** How far the window had to move to the right for it. */
  xOffset: number;
}

export const emptyWorkPanelReservationState: WorkPanelReservation = { width: 0, xOffset: 0 };

/** The main window's place, and the room that the work panel takes beside it. */
export interface WorkPanelState {
  requestedWorkPanelReservation: number;
  workPanelReservation: WorkPanelReservation;
  /** Names the display and its work area; a change means that the system moved the window. */
  workPanelDisplayKey: string | null;
  workPanelBaseBounds: Rectangle | null;
  workPanelLastAppliedBounds: Rectangle | null;
  /** Set while a move of our own is on its way, so that it does not count as the user's. */
  expectedWorkPanelBounds: Rectangle | null;
  workPanelUserMovePending: boolean;
}

export interface MainWindowState {
  mainWindow: ShellWindow | null;
  windowCreationPromise: Promise<ShellWindow> | null;
  /** Opens once the window's page can take menu commands; a new page load makes a new gate. */
  menuRendererReadyGate: MenuReadyGate | null;
  /** The session that the page shows: no notification is needed for it. */
  notificationViewingSessionId: string | null;
}

export interface MenuReadyGate {
  window: ShellWindow;
  ready: boolean;
  opened: Promise<void>;
  open(): void;
}

export interface ApplicationLifecycleState {
  /** While the back ends come up: settles when they are up, or have failed. */
  backendsStarting: Promise<void> | null;
  /** True from the moment that the page has been told how the start went. */
  applicationBooted: boolean;
  /** Chosen before that; emptied in place, never replaced. */
  readonly pendingApplicationMenuCommands: AppMenuCommand[];
}

export interface ShutdownState {
  quitting: boolean;
  /** The question is on the screen. */
  quitQuestionOpen: boolean;
  quitConfirmed: boolean;
  /** The system ends the application, and nobody has agreed to stop the agent's work. */
  isCutOff: boolean;
  shutdownPromise: Promise<void> | null;
  shutdownComplete: boolean;
  closeBehavior: CloseBehavior;
  closePromptOpen: boolean;
  /** Windows whose next close needs no question. */
  readonly windowsAllowedToClose: WeakSet<ShellWindow>;
  tray: TrayIcon | null;
}

export interface ApplicationAppearanceState {
  /** Language of menus, dialogs, release notes and plugins. */
  updaterLocale: string;
  pluginPanelTheme: 'light' | 'dark';
  appThemePreference: string;
  palette: PaletteId;
  /** The appearance that was last published, as text, so that nothing is published twice. */
  broadcastAppearanceSignature: string;
  appliedMenuSettings: string | null;
  developerMode: boolean;
  /** The shortcuts that the user has changed. */
  keybindings: KeybindingOverrides | undefined;
  /** The keys of plugins' commands, as the page has them. */
  pluginKeybindings: readonly string[];
}

/**
 * Every value that several runtimes of the main process change. There is one object; a runtime
 * declares as its parameter only the groups that it uses.
 */
export interface MainProcessState
  extends LauncherState,
    WorkPanelState,
    MainWindowState,
    ApplicationLifecycleState,
    ShutdownState,
    ApplicationAppearanceState {}

export function createMainProcessState(systemIsDark: boolean): MainProcessState {
  return {
    pluginLauncherWindow: null,
    pluginLauncherCreationPromise: null,
    pluginLauncherAccelerator: null,
    toggleWindowAccelerator: null,
    pluginLauncherBinding: null,

    requestedWorkPanelReservation: 0,
    workPanelReservation: emptyWorkPanelReservationState,
    workPanelDisplayKey: null,
    workPanelBaseBounds: null,
    workPanelLastAppliedBounds: null,
    expectedWorkPanelBounds: null,
    workPanelUserMovePending: false,

    mainWindow: null,
    windowCreationPromise: null,
    menuRendererReadyGate: null,
    notificationViewingSessionId: null,

    backendsStarting: null,
    applicationBooted: false,
    pendingApplicationMenuCommands: [],

    quitting: false,
    quitQuestionOpen: false,
    quitConfirmed: false,
    isCutOff: false,
    shutdownPromise: null,
    shutdownComplete: false,
    closeBehavior: 'ask',
    closePromptOpen: false,
    windowsAllowedToClose: new WeakSet(),
    tray: null,

    updaterLocale: 'en',
    pluginPanelTheme: systemIsDark ? 'dark' : 'light',
    appThemePreference: 'system',
    palette: DEFAULT_PALETTE_ID,
    broadcastAppearanceSignature: '',
    appliedMenuSettings: null,
    developerMode: false,
    keybindings: undefined,
    pluginKeybindings: [],
  };
}

/** The main window for a dialog to belong to; nothing when it has gone. */
export function dialogOwner({
  mainWindow,
}: Pick<MainWindowState, 'mainWindow'>): ShellWindow | undefined {
  return mainWindow && !mainWindow.isDestroyed ? mainWindow : undefined;
}
