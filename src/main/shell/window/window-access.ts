import type { MainWindowState } from '#main/core';
import type { Logger } from '#main/log';
import type { Dialogs, ShellWindow, Windows } from '#platform';
import { messageOf } from '#shared/errors';

/** Whether there is a window that can be shown and talked to. */
export function isOpen(window: ShellWindow | null | undefined): window is ShellWindow {
  return !!window && !window.isDestroyed && !window.page.isDestroyed;
}

/** In front of the user, wherever it was. */
export function bringForward(window: ShellWindow): void {
  if (window.isMinimized) window.restore();
  window.show();
  window.focus();
}

/** The effect of the window's shortcut: hides a window that has the focus, shows any other. */
function windowToggleAction(window: ShellWindow): 'hide' | 'show' {
  return window.isVisible && !window.isMinimized && window.isFocused ? 'hide' : 'show';
}

export interface WindowAccessOptions {
  state: MainWindowState;
  windows: Pick<Windows, 'all'>;
  /** Settles once the new main window has loaded. */
  createWindow(): Promise<ShellWindow>;
  dialogs: Pick<Dialogs, 'bringForward'>;
  logger: Pick<Logger, 'app'>;
}

/** There is at most one main window; whoever needs it gets it here. */
export function createWindowAccess(options: WindowAccessOptions) {
  const { state, windows, dialogs, createWindow, logger } = options;

  /** Answers whether the window is new. Everyone who asks meanwhile shares one creation. */
  async function ensureWindow(): Promise<boolean> {
    if (!state.windowCreationPromise) {
      if (isOpen(state.mainWindow)) return false;
      const creation = createWindow().finally(() => {
        if (state.windowCreationPromise === creation) state.windowCreationPromise = null;
      });
      state.windowCreationPromise = creation;
    }
    await state.windowCreationPromise;
    return true;
  }

  function restoreMainWindow(): void {
    ensureWindow()
      .then(() => {
        if (isOpen(state.mainWindow)) bringForward(state.mainWindow);
        dialogs.bringForward();
      })
      .catch((error) => {
        logger.app('diagnostics', 'error', 'tray restore failed', { data: messageOf(error) });
      });
  }

  return {
    ensureWindow,
    restoreMainWindow,

    toggleMainWindow(): void {
      const window = state.mainWindow;
      if (isOpen(window) && windowToggleAction(window) === 'hide') window.hide();
      else restoreMainWindow();
    },

    /** Of any kind: the launcher and the windows of plugins count too. */
    hasVisibleWindow: () => windows.all.some((window) => !window.isDestroyed && window.isVisible),
  };
}
