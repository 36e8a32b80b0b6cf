import type { DialogLook } from '../../../contract/dialog-look.ts';
import type { FileDialogTexts } from '../../../contract/file-dialog-texts.ts';
import type { MenuNode } from '../menu-node.ts';

/** The content of a panel. Its page draws it, and answers the user's choice. */
export type PanelContent = Question | FilePicker | Menu;

export interface Question {
  kind: 'question';
  type: 'question' | 'warning' | 'error' | 'info';
  message: string;
  detail: string;
  buttons: string[];
  /** The button that Enter presses. */
  defaultId: number;
  /** The button that Escape presses. */
  cancelId: number;
}

export interface FilePicker {
  kind: 'files';
  texts: FileDialogTexts;
  /** "save" names a file that need not exist. */
  purpose: 'open' | 'save';
  canChooseFiles: boolean;
  canChooseFolders: boolean;
  isMultiple: boolean;
  canMakeFolder: boolean;
  showsHidden: boolean;
  folder: string;
  /** The name that a file to save begins with. */
  name: string;
  filters: { name: string; extensions: string[] }[];
  /** Folders in which the user has chosen something, the latest first. */
  recent: string[];
}

export interface Menu {
  kind: 'menu';
  nodes: MenuNode[];
}

/** All that a panel's page needs to draw it. */
export interface PanelStart {
  title: string;
  content: PanelContent;
  /** The application's colours, measures and typeface, as a style sheet. */
  theme: string;
  look: DialogLook;
}

/** A folder as the picker shows it. */
export interface Listing {
  /** The folder in full, whatever was asked for. */
  folder: string;
  parent: string | undefined;
  entries: { name: string; path: string; isFolder: boolean }[];
  /** Why there is nothing to show. */
  error?: 'isMissing' | 'isNoFolder' | 'isForbidden' | 'isUnreadable';
}

/** Services that the page asks the layer for. */
export interface PanelServices {
  list(folder: string): Promise<Listing>;
  makeFolder(parent: string, name: string): Promise<string>;
  /** The file in full that a name typed into the picker means, and whether it is there. */
  locate(
    folder: string,
    name: string,
  ): Promise<{ path: string; is: 'file' | 'folder' | 'nothing' }>;
}

export const PANEL_CHANNELS = {
  content: 'tessary-panel/content',
  /** The width and height that the content needs, as far as it matters. */
  fit: 'tessary-panel/fit',
  service: 'tessary-panel/service',
  choose: 'tessary-panel/choose',
} as const;
