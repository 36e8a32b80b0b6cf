import type { AppMenuCommand, NativeMenuAction, WindowControlAction } from '#shared/app';
import type { SessionMeta, SessionSort } from '#shared/sessions';

/** The main window, its menus and the tray, as their page works with them. */
export interface WindowRequests {
  /** Only for the main window. Answers when the tray's menu follows. */
  traySetSessionPreferences(preferences: TraySessionPreferences): { ok: boolean };
  /** The window never grows for the work panel: the panel takes its room from the page. */
  windowSetWorkPanelReservation(request: { width: number }): {
    requested: number;
    reserved: number;
  };
  /** Always fails: there is no reservation beside which a chat could have a width. */
  windowSetWorkPanelChatWidth(request: { width: number }): never;
  /** The paper behind the page. Without a colour, the one of the built-in theme. */
  windowSetBackgroundColor(request: { theme: 'light' | 'dark'; color?: string | null }): {
    /** False on macOS, where the system's own material shows through. */
    applied: boolean;
    theme: 'light' | 'dark';
    color?: string;
  };
  windowControl(request: { action: WindowControlAction }): { maximized: boolean };
  closeBehaviorGet(): { behavior: CloseBehavior; supported: boolean };
  closeBehaviorSet(request: { behavior: 'tray' | 'quit' }): { behavior: CloseBehavior };
  /** From now on the page hears menu commands. Once after every load. */
  menuRendererReady(): { ready: boolean };
  nativeMenuAction(request: { action: NativeMenuAction }): WindowFlags;
}

export interface WindowPushes {
  /** Not on macOS, where the system's buttons show it. */
  windowMaximized: { maximized: boolean };
  /** Also after every load of the page. */
  windowFullScreen: { fullScreen: boolean };
  /** Never sent: the work panel takes its room from the page. */
  windowWorkPanelResize: never;
  menuCommand: { command: AppMenuCommand };
  /** No session for "view more": the page shows its list. */
  traySessionActivated: { sessionId: string | null };
  /** To the launcher's page only. */
  pluginLauncherShown: undefined;
}

/** The effect of the first close of the main window: ask, hide to the tray, or quit. */
export type CloseBehavior = 'ask' | 'tray' | 'quit';

export interface WindowFlags {
  maximized: boolean;
  fullScreen: boolean;
}

/** The state of the page's sidebar, by which the tray lists the same sessions in the same order. */
export interface TraySessionPreferences {
  sessionMeta: SessionMeta;
  archivedProjectPaths: string[];
  sort: SessionSort;
}
