/** The texts of a file dialog, for systems that have none of their own. */
export interface FileDialogTexts {
  folder: string;
  parentFolder: string;
  newFolder: string;
  fileName: string;
  files: string;
  filter: string;
  allFiles: string;
  cancel: string;
  open: string;
  chooseFolder: string;
  save: string;
  replace: string;
  exists: string;
  empty: string;
  /** Why a folder can't be shown. */
  isMissing: string;
  isNoFolder: string;
  isForbidden: string;
  isUnreadable: string;
}
