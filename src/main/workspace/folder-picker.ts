/*
 * Wraps the system's folder dialog with a lock, a log and a check of the owning window. Each call
 * logs "opened" and then either "completed" or "failed", with the time it took. The log gets
 * counts and flags, not the chosen paths.
 */
import { type ApplicationAppearanceState, dialogOwner, type MainWindowState } from '#main/core';
import type { Logger } from '#main/log';
import type { Dialogs } from '#platform';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

export interface FolderPickerOptions {
  dialogs: Pick<Dialogs, 'open'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
  logger: Pick<Logger, 'app'>;
}

export interface FolderChoice {
  multiple?: boolean;
  /** The folder in which the dialog begins. */
  defaultPath?: string;
}

/**
 * Lets the user choose folders, in one dialog at a time. Answers none when the user cancels, and
 * when the window that asked has gone meanwhile.
 */
export function createProjectFolderPicker({ dialogs, state, logger }: FolderPickerOptions) {
  // Shared by all calls of one picker, not between pickers.
  let isOpen = false;

  const report = (event: string, data: object) => {
    const level = event === 'failed' ? 'warn' : 'info';
    logger.app('diagnostics', level, `project folder picker ${event}`, { data });
  };

  return async ({ multiple = false, defaultPath }: FolderChoice = {}): Promise<string[]> => {
    // A second call gets the same empty answer as a cancel, without a log entry. Nothing is
    // awaited between this check and the next line, so two calls can't both pass.
    if (isOpen) return [];
    isOpen = true;
    const window = dialogOwner(state);
    const detached = !window;
    const start = performance.now();
    const durationMs = () => Math.round(performance.now() - start);
    report('opened', { detached });
    try {
      const title = textsIn(resolveLocale(state.updaterLocale)).text('project.openFolder');
      const { paths } = await dialogs.open(
        {
          title,
          choose: 'folder',
          createFolder: true,
          multiple,
          ...(defaultPath && { defaultPath }),
        },
        window,
      );
      const count = paths.length;
      report('completed', { detached, durationMs: durationMs(), canceled: count === 0, count });
      // Compared with the owner from before the wait. A dialog that began without a window keeps
      // its paths.
      return window && dialogOwner(state) !== window ? [] : paths;
    } catch (error) {
      report('failed', { detached, durationMs: durationMs() });
      throw error;
    } finally {
      // Also after a failure, or no dialog would open again.
      isOpen = false;
    }
  };
}
