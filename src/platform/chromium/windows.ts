/*
 * Opens the application's windows and embedded views on top of browser pages. `#open` ties
 * together the page from `#pages.create`, a `WindowModel` with the window's state and a
 * `ViewStack` for the views shown in it. The native window comes later, through `opened`, and is
 * then attached to the model and the stack. `create` also puts the model on the list behind `all`
 * and `ofPage` and announces its page, which `createPanel` leaves out. When a window has closed,
 * its model's `onClosed` destroys the page.
 */
import process from 'node:process';
import type { Displays, Rectangle } from '../contract/geometry.ts';
import type { Page } from '../contract/pages.ts';
import type {
  EmbeddedView,
  ShellWindow,
  ViewOptions,
  WindowOptions,
  Windows,
} from '../contract/windows.ts';
import { centred } from '../support/displays.ts';
import { Emitter } from '../support/emitter.ts';
import type { NativeWindow } from '../support/native-window.ts';
import { WindowModel } from '../support/window-model.ts';
import { dragByPage } from './desktop/window-drag.ts';
import type { WindowSystem } from './desktop/window-system.ts';
import type { ChromiumPage } from './page/page.ts';
import type { PageScriptOptions } from './page/scripts/page-script.ts';
import { type ChromiumPages, whenPainted } from './pages.ts';
import { ChromiumView, ViewStack } from './views.ts';

/** The part of the frame that is left to the page when the system does not draw it. */
function frameOf(
  { frame = 'system', resizable = true }: WindowOptions,
  { drawsFrames }: WindowSystem,
): PageScriptOptions['frame'] {
  if (frame === 'system') return 'none';
  if (drawsFrames) return 'forced';
  // With `drawsFrames` false, a window that asks for another frame than 'system' and leaves out
  // `resizable` gets 'handle and edges' on Linux, but 'handle' on macOS.
  return resizable && process.platform !== 'darwin' ? 'handle and edges' : 'handle';
}

export class ChromiumWindows implements Windows {
  readonly #pages: ChromiumPages;
  readonly #system: () => WindowSystem;
  readonly #displays: Displays;
  readonly #allClosed = new Emitter();
  readonly onAllClosed = this.#allClosed.event;
  readonly onPageCreated: Windows['onPageCreated'];
  readonly onSaved: Windows['onSaved'];
  #all: readonly WindowModel[] = [];

  /** `system` is asked once the browser runs. */
  constructor(pages: ChromiumPages, system: () => WindowSystem, displays: Displays) {
    this.#pages = pages;
    this.#system = system;
    this.#displays = displays;
    this.onPageCreated = pages.onCreated;
    this.onSaved = pages.onSaved;
  }

  get all(): readonly ShellWindow[] {
    return this.#all;
  }
  get canHide(): boolean {
    return this.#system().canHide;
  }
  get canEmbed(): boolean {
    return this.#system().canEmbed;
  }

  ofPage(page: Page): ShellWindow | undefined {
    return this.#all.find((window) => window.page === page);
  }

  create(options: WindowOptions): ShellWindow {
    const { window, page } = this.#open(options);
    this.#all = [...this.#all, window];
    window.onClosed(() => {
      // The list is replaced, not changed in place, so a caller going through an earlier `all` is
      // not disturbed. It must shrink before the length is checked, or the last window would still
      // count.
      this.#all = this.#all.filter((other) => other !== window);
      page.destroyed();
      if (this.#all.length === 0) this.#allClosed.emit();
    });
    // By now the window is on the list, so whoever hears of the page can find its window with
    // `ofPage`.
    this.#pages.announce(page);
    return window;
  }

  /** A window of the layer's own, such as a question: it is none of the application's. */
  createPanel(options: WindowOptions): ShellWindow {
    const { window, page } = this.#open(options);
    window.onClosed(() => page.destroyed());
    return window;
  }

  #open(options: WindowOptions): { window: WindowModel; page: ChromiumPage } {
    const bounds: Rectangle = options.position
      ? { ...options.position, ...options.size }
      : centred(options.size, this.#displays.primary);
    const views = new ViewStack();
    // These callbacks use `window`, which is assigned further down: calling one of them before
    // that would throw. `appearance` and `open` are functions also because `#system` can be asked
    // only once the browser runs.
    const { page, end } = this.#pages.create<NativeWindow>({
      options: options.page,
      appearance: () => ({
        canBeClosed: true,
        title: options.title,
        frame: frameOf(options, this.#system()),
      }),
      open: (opening, page) => this.#system().open(opening, page, options, bounds),
      opened: (native) => {
        window.attach(native);
        views.attach(native);
      },
      mayClose: () => {
        const mayClose = window.askToClose();
        // A refused close leaves the views in place. After a yes they are taken out of the window,
        // since they outlive it and may be shown in another.
        if (mayClose) views.clear();
        return mayClose;
      },
      close: () => window.destroy(),
      ended: () => window.closed(),
    });
    const window = new WindowModel({
      id: page.id,
      page,
      views,
      options,
      bounds,
      end() {
        views.clear();
        // Calls the `end` that `#pages.create` returned, not this method again: a shorthand method
        // does not bind its own name.
        end();
      },
    });
    whenPainted(page, () => window.readyToShow());
    page.fit(bounds);
    window.onResize(() => page.fit(window.bounds));
    window.onStateChange(() => page.setStretched(window.isMaximized || window.isFullScreen));
    for (const changes of [window.onShow, window.onHide, window.onStateChange]) {
      changes(() => {
        // A minimized window may still count as visible, so both are checked. Setting this makes
        // the views reconsider whether their pages may rest.
        views.isInSight = window.isVisible && !window.isMinimized;
      });
    }
    dragByPage(window, page.onWindowMessage);
    return { window, page };
  }

  createView(options: ViewOptions): EmbeddedView {
    return new ChromiumView(options, this.#pages, this.#system);
  }
}
