import type { BootState, MainWindowState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import type { ShellWindow } from '#platform';
import { APP_MENU_COMMANDS, type AppMenuCommand } from '#shared/app';
import { messageOf } from '#shared/errors';
import { bringForward, isOpen } from '../window/window-access.ts';

export interface MenuCommandOptions {
  state: MainWindowState & BootState;
  ensureWindow(): Promise<unknown>;
  sendToRenderer: SendToRenderer;
  logger: Pick<Logger, 'app'>;
}

/**
 * Brings the commands of the menu to the page, which carries them out. A page that has just begun
 * to load hears nothing yet, so every load has a gate that the page opens.
 */
export function createMenuCommands({
  state,
  ensureWindow,
  sendToRenderer,
  logger,
}: MenuCommandOptions) {
  /** Whoever waits at the old gate wakes up and finds that it counts no more. */
  function resetMenuRendererReady(window: ShellWindow): void {
    state.menuRendererReadyGate?.open();
    let open = () => {};
    const opened = new Promise<void>((resolve) => {
      open = resolve;
    });
    state.menuRendererReadyGate = { window, ready: false, opened, open };
  }

  function releaseMenuRenderer(window: ShellWindow): void {
    const gate = state.menuRendererReadyGate;
    if (gate?.window !== window) return;
    state.menuRendererReadyGate = null;
    gate.open();
  }

  /** The page of this window listens now. False when it is no longer the one that counts. */
  function markMenuRendererReady(window: ShellWindow): boolean {
    const gate = state.menuRendererReadyGate;
    if (gate?.window !== window || window.isDestroyed) return false;
    gate.ready = true;
    gate.open();
    return true;
  }

  /** Waits for the page, however long it takes. False when it went away or loaded anew meanwhile. */
  async function waitForMenuRenderer(window: ShellWindow): Promise<boolean> {
    const gate = state.menuRendererReadyGate;
    if (gate?.window !== window) return false;
    await gate.opened;
    return (
      gate === state.menuRendererReadyGate &&
      gate.ready &&
      state.mainWindow === window &&
      isOpen(window)
    );
  }

  async function deliverApplicationMenuCommand(command: AppMenuCommand): Promise<void> {
    await ensureWindow();
    const window = state.mainWindow;
    if (!isOpen(window) || !(await waitForMenuRenderer(window))) return;
    bringForward(window);
    sendToRenderer('menuCommand', { command });
  }

  const logFailure = (message: string) => (error: unknown) =>
    logger.app('diagnostics', 'error', message, { data: messageOf(error) });

  return {
    resetMenuRendererReady,
    releaseMenuRenderer,
    markMenuRendererReady,
    waitForMenuRenderer,

    /** Before the application has started up, commands wait for `flush…`. */
    dispatchApplicationMenuCommand(command: AppMenuCommand): void {
      if (!APP_MENU_COMMANDS.includes(command)) return;
      if (state.applicationBooted) {
        deliverApplicationMenuCommand(command).catch(logFailure('application menu command failed'));
      } else state.pendingApplicationMenuCommands.push(command);
    },

    flushPendingApplicationMenuCommands(): void {
      const commands = state.pendingApplicationMenuCommands.splice(0);
      const deliverAll = async () => {
        for (const command of commands) await deliverApplicationMenuCommand(command);
      };
      deliverAll().catch(logFailure('queued application menu command failed'));
    },
  };
}

export type MenuCommands = ReturnType<typeof createMenuCommands>;
