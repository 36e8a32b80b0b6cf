import type { Rectangle } from '../../contract/geometry.ts';
import type { WindowOptions } from '../../contract/windows.ts';
import type { NativeWindow } from '../../support/native-window.ts';
import type { BrowserProcess } from '../browser/browser-process.ts';
import type { NewTarget, Targets } from '../browser/targets.ts';
import type { ChromiumPage } from '../page.ts';

export interface RunningBrowser {
  process: BrowserProcess;
  targets: Targets;
}

export interface OpenedWindow {
  target: NewTarget;
  native: NativeWindow;
}

/** How this desktop opens windows of the browser and moves them about. */
export interface WindowSystem {
  /** Opens a window that nobody sees yet, its page held back. */
  open(
    browser: RunningBrowser,
    options: WindowOptions,
    bounds: Rectangle,
    page: ChromiumPage,
  ): Promise<OpenedWindow>;
}
