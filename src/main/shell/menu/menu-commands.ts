import type { ApplicationLifecycleState, MainWindowState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import type { ShellWindow } from '#platform';
import { APP_MENU_COMMANDS, type AppMenuCommand } from '#shared/app';
import { messageOf } from '#shared/errors';
import { bringForward, isOpen } from '../window/window-access.ts';

export interface MenuCommandOptions {
  state: MainWindowState & ApplicationLifecycleState;
  ensureWindow(): Promise<unknown>;
  sendToRenderer: SendToRenderer;
  logger: Pick<Logger, 'app'>;
}

/**
 * Brings the commands of the menu to the page, which carries them out. A page that has just begun
 * to load hears nothing yet, so every load has a gate that the page opens.
 */
export interface MenuCommands {
  /** The window's page loads anew: it has to say again that it listens. */
  resetMenuRendererReady(window: ShellWindow): void;
  /** The window has gone, and nobody waits for its page any more. */
  releaseMenuRenderer(window: ShellWindow): void;
  /** The page of this window listens now. False when it is no longer the one that counts. */
  markMenuRendererReady(window: ShellWindow): boolean;
  /** Waits for the page, however long it takes. False when it went away or loaded anew meanwhile. */
  waitForMenuRenderer(window: ShellWindow): Promise<boolean>;
  /** Brings the main window forward, opened if need be; true when its page listens. */
  showPage(): Promise<boolean>;
  /** Before the application has started up, commands wait for `flush…`. */
  dispatchApplicationMenuCommand(command: AppMenuCommand): void;
  /** Does what was chosen before the application was up. */
  flushPendingApplicationMenuCommands(): void;
}

export function createMenuCommands({
  state,
  ensureWindow,
  sendToRenderer,
  logger,
}: MenuCommandOptions): MenuCommands {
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

  function markMenuRendererReady(window: ShellWindow): boolean {
    const gate = state.menuRendererReadyGate;
    if (gate?.window !== window || window.isDestroyed) return false;
    gate.ready = true;
    gate.open();
    return true;
  }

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

  async function showPage(): Promise<boolean> {
    await ensureWindow();
    const window = state.mainWindow;
    if (!isOpen(window) || !(await waitForMenuRenderer(window))) return false;
    bringForward(window);
    return true;
  }

  async function deliverApplicationMenuCommand(command: AppMenuCommand): Promise<void> {
    if (await showPage()) sendToRenderer('menuCommand', { command });
  }

  const logFailure = (message: string) => (error: unknown) =>
    logger.app('diagnostics', 'error', message, { data: messageOf(error) });

  return {
    resetMenuRendererReady,
    releaseMenuRenderer,
    markMenuRendererReady,
    waitForMenuRenderer,
    showPage,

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
