import type { Rectangle } from '../../contract/geometry.ts';
import type { ViewOptions, WindowOptions } from '../../contract/windows.ts';
import type { NativeWindow } from '../../support/native-window.ts';
import type { BrowserProcess } from '../browser/browser-process.ts';
import type { NewTarget, Targets } from '../browser/targets.ts';
import type { Traffic } from '../browser/traffic.ts';
import type { ChromiumPage } from '../page/page.ts';
import type { ChromiumSession } from '../sessions.ts';

export interface RunningBrowser {
  process: BrowserProcess;
  targets: Targets;
  traffic: Traffic;
}

export interface OpenOptions {
  browser: RunningBrowser;
  /** The page's first address: one of the application's own, or one that is the document. */
  address: string;
  session: ChromiumSession;
  /** Called as soon as there is a page, and before the browser goes on with it. */
  take(target: NewTarget): void;
}

/** A page without a window of its own. */
export interface NativeView {
  /** "#rrggbb": shows where the page has not painted yet. */
  setBackgroundColor(color: string): void;
  /** Shows it in a window, save the holes; or nowhere. It appears above what is there. */
  place(parent: NativeWindow | undefined, bounds: Rectangle, holes: readonly Rectangle[]): void;
  /** Whether the user types there now. */
  readonly hasKeyboard: boolean;
  /** Puts it above the other views of its window. */
  raise(): void;
  /** Has the browser know that nobody sees the page, where it can't tell by itself. */
  setUnseen?(isUnseen: boolean): void;
}

/** How this desktop opens windows of the browser and moves them about. One opens at a time. */
export interface WindowSystem {
  /** Whether the system frames every window, whatever the application asks for. */
  readonly drawsFrames: boolean;
  /** Whether a hidden window is gone from the taskbar, too. */
  readonly canHide: boolean;
  /** Whether views stand in windows, and not beside them. */
  readonly canEmbed: boolean;
  /** Opens a window that nobody sees yet, its page held back. */
  open(
    opening: OpenOptions,
    page: ChromiumPage,
    options: WindowOptions,
    bounds: Rectangle,
  ): Promise<{ target: NewTarget; native: NativeWindow }>;
  openView(
    opening: OpenOptions,
    page: ChromiumPage,
    options: ViewOptions,
  ): Promise<{ target: NewTarget; native: NativeView }>;
}
