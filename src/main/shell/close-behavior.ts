import { join } from 'node:path';
import type { MainEvents, MainProcessState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application, Dialogs, ShellWindow, Windows } from '#platform';
import { APP_NAME } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { CloseBehavior } from '#shared/ipc';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';
import { readSmallFile, writeSmallFile } from './small-file.ts';
import { isOpen } from './window/window-access.ts';

const closeBehaviorPath = (dataDir: string) => join(dataDir, 'close-behavior.json');

/** The user's stored choice; nothing when the file says nothing usable. */
export function readCloseBehavior(dataDir: string): CloseBehavior | undefined {
  const stored = readSmallFile(closeBehaviorPath(dataDir));
  return stored === 'ask' || stored === 'tray' || stored === 'quit' ? stored : undefined;
}

export interface CloseBehaviorOptions {
  state: MainProcessState;
  dataDir: string;
  platform: NodeJS.Platform;
  dialogs: Dialogs;
  windows: Pick<Windows, 'canHide'>;
  application: Pick<Application, 'quit'>;
  /** Does nothing when there is a tray; there may be none afterwards either. */
  createTray(): void;
  /** The sessions in which a turn runs. */
  getRunningSessionIds(): Iterable<string>;
  events: Pick<MainEvents, 'storage'>;
  logger: Pick<Logger, 'app'>;
}

/** Closes the main window as the user wants: away to the tray, or with the whole application. */
export function createCloseBehaviorRuntime(options: CloseBehaviorOptions) {
  const { state, dataDir, dialogs, createTray } = options;
  const texts = () => textsIn(resolveLocale(state.updaterLocale));
  /** True while messages exist only in memory, and would be lost with the application. */
  let hasUnstored = false;
  options.events.storage.event(({ ok }) => {
    hasUnstored = !ok;
  });

  /** Fails, and changes nothing, when the choice can't be kept. */
  function applyCloseBehavior(next: CloseBehavior): void {
    if (!writeSmallFile(closeBehaviorPath(dataDir), next)) {
      throw new Error('the close behavior could not be stored');
    }
    state.closeBehavior = next;
    if (next === 'tray') createTray();
  }

  async function askCloseBehavior(window: ShellWindow): Promise<'tray' | 'quit' | undefined> {
    const { text } = texts();
    const button = await dialogs.messageBox(
      {
        type: 'question',
        title: text('tray.askTitle'),
        message: text('tray.askTitle'),
        detail: text('tray.askBody'),
        buttons: [text('common.cancel'), text('tray.closeToTray'), text('tray.quit')],
        defaultId: 1,
        cancelId: 0,
      },
      window,
    );
    return ([undefined, 'tray', 'quit'] as const)[button];
  }

  async function closeAsChosen(window: ShellWindow): Promise<void> {
    createTray();
    // Without a tray there is nothing to choose.
    if (state.closeBehavior === 'ask' && state.tray) {
      if (state.closePromptOpen) return;
      state.closePromptOpen = true;
      const chosen = await askCloseBehavior(window).finally(() => {
        state.closePromptOpen = false;
      });
      if (!chosen) return;
      // The choice holds until the application ends, also when it can't be stored.
      state.closeBehavior = chosen;
      writeSmallFile(closeBehaviorPath(dataDir), chosen);
    }
    if (state.closeBehavior === 'tray' && state.tray) {
      if (options.windows.canHide) window.hide();
      else {
        // The tray opens another one.
        state.windowsAllowedToClose.add(window);
        window.close();
      }
      return;
    }
    // Only who chose to quit has agreed to an end of all that runs: for others the quit asks first.
    // Nobody has agreed to lose what is there.
    const [running] = options.getRunningSessionIds();
    if (!hasUnstored && (state.closeBehavior === 'quit' || running === undefined)) {
      state.quitConfirmed = true;
      state.windowsAllowedToClose.add(window);
    }
    options.application.quit();
  }

  return {
    applyCloseBehavior,

    /** Answers a close request at once; when it says no, the user's choice is followed from here. */
    mayClose(window: ShellWindow): boolean {
      const isDecided =
        options.platform === 'darwin' || state.quitting || state.windowsAllowedToClose.has(window);
      if (!isDecided) {
        closeAsChosen(window).catch((error) => {
          options.logger.app('lifecycle', 'error', 'closing the window failed', {
            data: messageOf(error),
          });
          // A window that can't ask must close all the same.
          options.application.quit();
        });
      }
      return isDecided;
    },

    /** Asks before all that runs is stopped, perhaps for a newer version that takes over. */
    async confirmQuitDialog(newVersion?: string): Promise<boolean> {
      const { text } = texts();
      const title = newVersion ? `${APP_NAME} ${newVersion}` : text('tray.confirmQuitTitle');
      const button = await dialogs.messageBox(
        {
          type: 'warning',
          title,
          message: title,
          detail: text(hasUnstored ? 'tray.confirmQuitUnstored' : 'tray.confirmQuitBody'),
          buttons: [
            text('common.cancel'),
            text(newVersion ? 'updates.restart' : 'tray.confirmQuit'),
          ],
          defaultId: 0,
          cancelId: 0,
        },
        // Behind a hidden window, the question would have no place in the taskbar either.
        isOpen(state.mainWindow) && state.mainWindow.isVisible ? state.mainWindow : undefined,
      );
      return button === 1;
    },
  };
}
