import type { Event } from './events.ts';
import type { ShellImage } from './images.ts';
import type { ShellWindow } from './windows.ts';

/** An item that the system labels and carries out by itself. */
export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'reload'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen'
  | 'toggleDevTools'
  | 'minimize'
  | 'zoom'
  | 'front'
  | 'help';

export type MenuItem =
  | { type: 'separator' }
  | {
      type?: 'normal' | 'checkbox';
      label?: string;
      role?: MenuRole;
      accelerator?: string;
      enabled?: boolean;
      checked?: boolean;
      /** Told the new state of a checkbox. */
      click?: (checked: boolean) => void;
      submenu?: MenuItem[];
    };

export interface Menus {
  /** macOS: the menu bar. Elsewhere the windows' own menu; null for none. */
  setApplicationMenu(items: MenuItem[] | null): void;
  /** Opens a menu at the pointer. */
  popup(items: MenuItem[], window: ShellWindow): void;
}

/** The application's icon beside the system's clock. */
export interface TrayIcon {
  setToolTip(text: string): void;
  /** "&" in a label marks the key that chooses it, except on macOS; double it to show one. */
  setMenu(items: MenuItem[]): void;
  /** macOS: opens the menu, since a click does not. */
  popUpMenu(): void;
  destroy(): void;
  readonly onClick: Event;
  readonly onDoubleClick: Event;
  readonly onRightClick: Event;
  readonly onPointerEnter: Event;
}

export interface Trays {
  /** Whether the user sees the icons. On Linux that depends on the panel, which comes and goes. */
  readonly areShown: boolean;
  readonly onShownChange: Event;
  /** Throws `Unavailable` where the system has no place for it. */
  create(image: ShellImage): TrayIcon;
}
