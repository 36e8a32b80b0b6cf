/*
 * Turns a choice in the tray into a message to the main window's page, opening the window first if
 * need be. The way there has several waits, and after them the code checks again that no later
 * choice was made and that the window is still the same open one. Failures end in the log, as the
 * caller gets no promise.
 */
import type { MainWindowState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { MenuCommands } from '../menu/menu-commands.ts';
import { bringForward, isOpen } from '../window/window-access.ts';
import type { TraySessions } from './sessions.ts';

export interface TrayActivationOptions {
  state: MainWindowState;
  ensureWindow(): Promise<unknown>;
  waitForMenuRenderer: MenuCommands['waitForMenuRenderer'];
  traySessions: Pick<TraySessions, 'refresh' | 'canActivate'>;
  sendToRenderer: SendToRenderer;
  logger: Pick<Logger, 'app'>;
}

/** Opens the session that was chosen in the tray. Of several in a row, only the last. */
export function createTrayActivation(options: TrayActivationOptions) {
  const { state, traySessions, logger } = options;
  let trayActivationGeneration = 0;

  async function activateTraySession(sessionId: string | null): Promise<void> {
    // Choosing A and then B gives them 1 and 2; when A resumes it compares 1 with 2 and stops.
    trayActivationGeneration += 1;
    const generation = trayActivationGeneration;
    await options.ensureWindow();
    const window = state.mainWindow;
    if (!isOpen(window) || !(await options.waitForMenuRenderer(window))) return;
    const isCurrent = () =>
      generation === trayActivationGeneration && state.mainWindow === window && isOpen(window);
    if (!isCurrent()) return;
    // Comes before the refresh, so the window appears even if the session turns out to be gone.
    bringForward(window);
    if (sessionId !== null) {
      // The menu may be older than the deletion of what it lists.
      await traySessions.refresh();
      if (!isCurrent() || !traySessions.canActivate(sessionId)) return;
    }
    options.sendToRenderer('traySessionActivated', { sessionId });
  }

  return function dispatchTrayActivation(sessionId: string | null): void {
    activateTraySession(sessionId).catch((error) => {
      logger.app('diagnostics', 'error', 'tray session activation failed', {
        data: messageOf(error),
      });
    });
  };
}
