import { type ApplicationAppearanceState, dialogOwner, type MainWindowState } from '#main/core';
import type { Dialogs, OpenDialogOptions } from '#platform';
import { resolveLocale } from '#shared/locales';
import type { TextKey } from '#shared/texts';
import { textsIn } from '#shared/translations';

export interface PluginPickerOptions {
  dialogs: Pick<Dialogs, 'open'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
}

/** Lets the user choose a file or a folder, in one dialog at a time; nothing when they do not. */
export function createPluginPicker({ dialogs, state }: PluginPickerOptions) {
  let isOpen = false;
  return async (
    title: TextKey,
    options: Omit<OpenDialogOptions, 'title'>,
  ): Promise<string | undefined> => {
    if (isOpen) return undefined;
    isOpen = true;
    try {
      const { text } = textsIn(resolveLocale(state.updaterLocale));
      const { paths } = await dialogs.open({ ...options, title: text(title) }, dialogOwner(state));
      return paths[0];
    } finally {
      isOpen = false;
    }
  };
}
