import type { Rectangle } from '../../contract/geometry.ts';
import type { WindowOptions } from '../../contract/windows.ts';
import type { NativeWindow } from '../../support/native-window.ts';
import type { BrowserProcess } from '../browser/browser-process.ts';
import type { NewTarget, Targets } from '../browser/targets.ts';
import type { Traffic } from '../browser/traffic.ts';
import type { ChromiumPage } from '../page/page.ts';

export interface RunningBrowser {
  process: BrowserProcess;
  targets: Targets;
  traffic: Traffic;
}

export interface OpenedWindow {
  target: NewTarget;
  native: NativeWindow;
}

export interface OpenOptions {
  browser: RunningBrowser;
  /** What the window opens with: an address of the application's own files. */
  address: string;
  options: WindowOptions;
  bounds: Rectangle;
  page: ChromiumPage;
  /** Called as soon as there is a page, and before the browser goes on with it. */
  take(target: NewTarget): void;
}

/** How this desktop opens windows of the browser and moves them about. */
export interface WindowSystem {
  /** Opens a window that nobody sees yet, its page held back. Called for one at a time. */
  open(options: OpenOptions): Promise<OpenedWindow>;
}
