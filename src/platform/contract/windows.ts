import type { Event, Refusable } from './events.ts';
import type { Point, Rectangle, Size } from './geometry.ts';
import type { ShellImage } from './images.ts';
import type { Page, PageOptions } from './pages.ts';

export interface WindowOptions {
  title: string;
  size: Size;
  /** Centred on its display when absent. */
  position?: Point;
  minimumSize?: Size;
  /** Default true. A hidden window loads its page all the same. */
  show?: boolean;
  page: PageOptions;
  /** "#rrggbb" or "#rrggbbaa", shown until the page has painted. */
  backgroundColor?: string;
  /**
   * "hidden" keeps the system's buttons on macOS and no frame elsewhere. Default "system". Without
   * a frame the window moves by what the page's style makes a drag region.
   */
  frame?: 'system' | 'hidden' | 'none';
  /** macOS: where the system's buttons stand in a window with a hidden frame. */
  buttonPosition?: Point;
  /** macOS: the window shows what lies behind it, blurred. */
  vibrancy?: 'sidebar';
  transparent?: boolean;
  shadow?: boolean;
  resizable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  fullScreenable?: boolean;
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  /** macOS: floats over full-screen applications and does not activate its own. */
  panel?: boolean;
  parent?: ShellWindow;
  iconPath?: string;
}

/**
 * A window of the application. Reads answer what is last known, at once; commands are carried out
 * in their order. On a destroyed window reads answer their resting value and commands do nothing.
 */
export interface ShellWindow {
  readonly id: number;
  readonly page: Page;
  readonly isDestroyed: boolean;
  /** Destroyed, but not by the application: the user closed it, or what drew it has died. */
  readonly isLost: boolean;
  readonly isVisible: boolean;
  readonly isFocused: boolean;
  readonly isMinimized: boolean;
  readonly isMaximized: boolean;
  readonly isFullScreen: boolean;
  readonly isAlwaysOnTop: boolean;
  readonly bounds: Rectangle;
  /** The bounds that the window returns to from maximised, minimised and full screen. */
  readonly normalBounds: Rectangle;

  show(): void;
  hide(): void;
  focus(): void;
  raise(): void;
  minimize(): void;
  maximize(): void;
  /** Back from minimised to what it was before, and from maximised to its normal bounds. */
  restore(): void;
  setFullScreen(fullScreen: boolean): void;
  /** Asks the listeners of `onClose` first. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  setBounds(bounds: Partial<Rectangle>): void;
  setMinimumSize(size: Size): void;
  setBackgroundColor(color: string): void;
  setAlwaysOnTop(alwaysOnTop: boolean): void;
  setVibrancy(vibrancy: 'sidebar' | null): void;
  /** Also over other applications' full-screen windows. */
  setVisibleOnAllWorkspaces(visible: boolean): void;
  /** Windows: a small picture on the taskbar button, with a text for screen readers. */
  setOverlayIcon(image: ShellImage | null, description: string): void;

  /** The page has painted for the first time. */
  readonly onReadyToShow: Event;
  readonly onClose: Event<Refusable>;
  /** The window is gone; its page may have gone before. */
  readonly onClosed: Event;
  /** Moves and resizes come from the user and from `setBounds` alike. */
  readonly onMove: Event;
  readonly onResize: Event;
  readonly onShow: Event;
  readonly onHide: Event;
  readonly onFocus: Event;
  readonly onBlur: Event;
  /** Minimised, maximised, full screen, or back from one of them. */
  readonly onStateChange: Event;
  /** Linux: the system's menu is about to open over a frameless window. */
  readonly onSystemMenu: Event<Refusable>;

  /** Pages drawn over the window's own, the last one on top. */
  readonly views: EmbeddedViews;
}

export interface ViewOptions extends PageOptions {
  /** "#rrggbb", shown until the page has painted. */
  backgroundColor?: string;
  /** The view's title, for systems on which it needs a window of its own. */
  title?: string;
  /** The place of that window. */
  position?: Point;
}

/** A page that is drawn over the page of a window. It outlives the window. */
export interface EmbeddedView {
  readonly page: Page;
  /** In pixels of the window's content, whatever the zoom of its page. */
  setBounds(bounds: Rectangle): void;
  /**
   * Sets the places where the window's own page shows through and takes the clicks, such as a menu
   * that lies over the view. In the same pixels as the bounds.
   */
  setHoles(holes: readonly Rectangle[]): void;
  setVisible(visible: boolean): void;
  /** Gives the view the keyboard of the window that it is in, as soon as it shows there. */
  focus(): void;
  /** Whether it has the keyboard now. */
  readonly isFocused: boolean;
  destroy(): void;
}

export interface EmbeddedViews {
  readonly all: readonly EmbeddedView[];
  /** Adding a view again makes it the topmost. */
  add(view: EmbeddedView): void;
  remove(view: EmbeddedView): void;
}

export interface Windows {
  create(options: WindowOptions): ShellWindow;
  /** Whether a hidden window is out of sight: some desktops can only minimise it. */
  readonly canHide: boolean;
  createView(options: ViewOptions): EmbeddedView;
  /** Whether views stand in windows. Where they can't, each has a window of its own while it shows. */
  readonly canEmbed: boolean;
  readonly all: readonly ShellWindow[];
  /** The window whose own page this is. */
  ofPage(page: Page): ShellWindow | undefined;
  /** Every page that comes to be, of windows and views alike, before it loads anything. */
  readonly onPageCreated: Event<Page>;
  /** A page has saved a file for the user; tells where it lies. */
  readonly onSaved: Event<string>;
}
