/*
 * Builds the whole set of dialog labels in one language, looking each one up by key in the shared
 * translations.
 */
import type { FileDialogTexts } from '#platform';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

/** The texts of file dialogs, for systems that have none of their own. */
export function fileDialogTexts(locale: string | undefined): FileDialogTexts {
  // The locale may be undefined; it is resolved first, so the lookup works with whatever that
  // yields.
  const { text } = textsIn(resolveLocale(locale));
  // Some labels borrow keys from the panel, project and common texts, so rewording those changes
  // the dialogs too.
  return {
    folder: text('files.folder'),
    parentFolder: text('files.parentFolder'),
    newFolder: text('files.newFolder'),
    fileName: text('files.fileName'),
    files: text('panel.tabs.file'),
    filter: text('files.filter'),
    allFiles: text('files.allFiles'),
    cancel: text('common.cancel'),
    open: text('files.open'),
    chooseFolder: text('project.createChooseLocation'),
    save: text('common.save'),
    replace: text('files.replace'),
    exists: text('files.exists'),
    empty: text('files.empty'),
    isMissing: text('files.isMissing'),
    isNoFolder: text('files.isNoFolder'),
    isForbidden: text('files.isForbidden'),
    isUnreadable: text('files.isUnreadable'),
  };
}
