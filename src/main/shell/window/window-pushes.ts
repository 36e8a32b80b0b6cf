import type { ShutdownState } from '#main/core';
import type { ShellWindow } from '#platform';
import { IPC, type WindowPushes } from '#shared/ipc';

export interface WindowStateOptions {
  window: ShellWindow;
  state: Pick<ShutdownState, 'quitting' | 'tray'>;
  isMac: boolean;
  /** Whether a hidden window is out of sight. */
  canHide: boolean;
  /** The window is back from maximised or full screen. */
  refit(): void;
}

/** Tells the page what its own title bar has to show. */
export function followWindowState(options: WindowStateOptions): void {
  const { window, state, isMac, canHide, refit } = options;
  const push = <Key extends keyof WindowPushes>(key: Key, payload: WindowPushes[Key]) => {
    if (!window.isDestroyed && !window.page.isDestroyed) window.page.send(IPC.event[key], payload);
  };
  const pushFullScreen = () => push('windowFullScreen', { fullScreen: window.isFullScreen });
  let { isMaximized, isFullScreen } = window;

  window.onStateChange(() => {
    if (window.isMinimized) {
      // A hidden window comes back from the tray or the dock.
      if (isMac && canHide && !state.quitting && state.tray) window.hide();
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
