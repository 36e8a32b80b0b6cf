import type { DialogLook } from './dialog-look.ts';
import type { Event } from './events.ts';
import type { FileDialogTexts } from './file-dialog-texts.ts';
import type { ShellWindow } from './windows.ts';

export interface MessageBoxOptions {
  type: 'question' | 'warning' | 'error' | 'info';
  title?: string;
  message: string;
  detail?: string;
  /** In reading order. */
  buttons: string[];
  defaultId?: number;
  /** The button that Escape and closing answer with. */
  cancelId?: number;
}

export interface OpenDialogOptions {
  title?: string;
  choose: 'file' | 'folder' | 'file-or-folder';
  multiple?: boolean;
  /** Let the user make a folder. */
  createFolder?: boolean;
  showHidden?: boolean;
  /** Answer links as they are, not what they lead to. */
  keepLinks?: boolean;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
}

/** Questions to the user that a window can own. None of them blocks the process. */
export interface Dialogs {
  /** For the dialogs from then on. They speak English before. */
  setTexts(texts: FileDialogTexts): void;
  /** For the dialogs from then on, where the system has none of its own. */
  setLook(look: DialogLook): void;
  /** Answers the index of the chosen button. */
  messageBox(options: MessageBoxOptions, owner?: ShellWindow): Promise<number>;
  /** Puts the questions that wait for an answer in front, where the system lets us. */
  bringForward(): void;
  /** Answers no paths when the user cancelled. */
  open(options: OpenDialogOptions, owner?: ShellWindow): Promise<{ paths: string[] }>;
  /** Answers nothing when the user cancelled. */
  save(
    options: { title?: string; defaultPath?: string },
    owner?: ShellWindow,
  ): Promise<string | undefined>;
}

export interface SystemNotification {
  close(): void;
  readonly onShow: Event;
  readonly onClick: Event;
  readonly onClose: Event;
  readonly onFailed: Event<string>;
}

export interface Notifications {
  readonly isSupported: boolean;
  show(options: { title: string; body: string }): SystemNotification;
}

export interface Theme {
  /** The colours in force: those of `source`, or the system's when it is "system". */
  readonly isDark: boolean;
  /** Setting it changes `isDark` and what pages see as the preferred colours. */
  source: 'system' | 'light' | 'dark';
  readonly onChange: Event;
}

export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  clear(): Promise<void>;
}

/** Hands things to the system's own programs. */
export interface SystemShell {
  /** The caller has checked the address: http, https or mailto. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder; answers what went wrong, or an empty text. */
  openPath(path: string): Promise<string>;
  /** Fails when the system has no program for it. */
  showItemInFolder(path: string): Promise<void>;
  /** Fails when the system has no trash for that place. */
  trashItem(path: string): Promise<void>;
  /** Windows: writes a link file. False when it could not be written. */
  writeShortcut(
    path: string,
    shortcut: {
      target: string;
      workingFolder?: string;
      iconPath?: string;
      iconIndex?: number;
      appUserModelId?: string;
    },
  ): boolean;
}
