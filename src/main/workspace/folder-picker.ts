import type { AppearanceState, MainWindowState } from '#main/core';
import type { Dialogs } from '#platform';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

export interface FolderPickerOptions {
  dialogs: Pick<Dialogs, 'open'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<AppearanceState, 'updaterLocale'>;
}

/**
 * Lets the user choose folders, in one dialog at a time. Answers none when the user cancels, and
 * when the window that asked has gone meanwhile.
 */
export function createFolderPicker({ dialogs, state }: FolderPickerOptions) {
  let isOpen = false;

  const owner = () => {
    const window = state.mainWindow;
    return window && !window.isDestroyed ? window : undefined;
  };

  return async ({ multiple = false } = {}): Promise<string[]> => {
    if (isOpen) return [];
    isOpen = true;
    try {
      const window = owner();
      const title = textsIn(resolveLocale(state.updaterLocale)).text('project.openFolder');
      const options = { title, choose: 'folder', createFolder: true, multiple } as const;
      const { paths } = await dialogs.open(options, window);
      return window && owner() !== window ? [] : paths;
    } finally {
      isOpen = false;
    }
  };
}
