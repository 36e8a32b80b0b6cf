/*
 * Makes windows and embedded views that no screen shows. `create` joins a `MemoryPage`, an
 * `ObedientWindow` in the role of the native window and a `WindowModel`, which also receives the
 * extra methods for tests. Most commands to the native window come back as reports in a microtask,
 * so their effect is told after the call has returned. A closed window leaves the list and its
 * page is destroyed; when the list is empty, `onAllClosed` fires. Views take their pages from the
 * same source but aren't listed among the windows.
 */
import type { Displays } from '../contract/geometry.ts';
import type { ShellImage } from '../contract/images.ts';
import type { Page, PageOptions } from '../contract/pages.ts';
import type { BrowserSession } from '../contract/sessions.ts';
import type {
  EmbeddedView,
  EmbeddedViews,
  ShellWindow,
  ViewOptions,
  WindowOptions,
  Windows,
} from '../contract/windows.ts';
import { centred } from '../support/displays.ts';
import { Emitter } from '../support/emitter.ts';
import type { NativeWindow, WindowReport } from '../support/native-window.ts';
import type { RequestTable } from '../support/page-requests.ts';
import { WindowModel } from '../support/window-model.ts';
import { MemoryPage } from './page.ts';

/** Does as it is told at once, and says so a moment later, as a real system would. */
class ObedientWindow implements NativeWindow {
  readonly #reports = new Emitter<Partial<WindowReport>>();
  readonly onReport = this.#reports.event;
  readonly #painted: (color: string) => void;

  constructor(painted: (color: string) => void) {
    this.#painted = painted;
  }

  report(report: Partial<WindowReport>): void {
    // Microtasks run in the order in which they were queued, so reports arrive in the order of the
    // commands.
    queueMicrotask(() => this.#reports.emit(report));
  }

  show(): void {
    this.report({ visible: true });
  }
  hide(): void {
    // A hidden window can't have the keyboard, so both changes go out in one report.
    this.report({ visible: false, focused: false });
  }
  setBounds(bounds: WindowReport['bounds']): void {
    this.report({ bounds });
  }
  setState(state: WindowReport['state']): void {
    this.report({ state });
  }
  focus(): void {
    this.report({ focused: true });
  }
  setMinimumSize(): void {}
  setAlwaysOnTop(): void {}
  setBackgroundColor(color: string): void {
    // Passed on directly and not as a report, so the window's `backgroundColor` changes at once.
    this.#painted(color);
  }
  setVisibleOnAllWorkspaces(): void {}
  setOverlayIcon(): void {}
  raise(): void {}
}

/** A window without a screen. The last methods do what its user or the system would. */
export interface MemoryWindow extends ShellWindow {
  readonly page: MemoryPage;
  readonly options: WindowOptions;
  readonly backgroundColor: string | undefined;
  /** The description of the picture on the taskbar button; nothing without one. */
  readonly overlay: string | undefined;
  /** Clicks the close button. False when the window stayed. */
  clickClose(): boolean;
  /** Moves, resizes, minimises, focuses or leaves the window. */
  change(report: Partial<WindowReport>): void;
  /** Ends the program that draws the window, as a crash does. */
  lose(): void;
}

class MemoryViews implements EmbeddedViews {
  #all: EmbeddedView[] = [];
  get all(): readonly EmbeddedView[] {
    return this.#all;
  }
  add(view: EmbeddedView): void {
    // Adding a view that is already there moves it to the end: [a, b] with a added again becomes
    // [b, a]. The array is replaced, so a list handed out earlier keeps its content.
    this.#all = [...this.#all.filter((other) => other !== view), view];
  }
  remove(view: EmbeddedView): void {
    this.#all = this.#all.filter((other) => other !== view);
  }
}

export class MemoryWindows implements Windows {
  readonly #displays: Displays;
  readonly #session: BrowserSession;
  readonly #requests: RequestTable;
  readonly #openExternal: (address: string) => void;
  readonly #pageCreated = new Emitter<Page>();
  readonly #allClosed = new Emitter();
  readonly onPageCreated = this.#pageCreated.event;
  readonly onSaved = new Emitter<string>().event;
  /**
   * Can be written, as `canEmbed` can, so a test may play a system without the ability.
   */
  canHide = true;
  canEmbed = true;
  readonly onAllClosed = this.#allClosed.event;
  #all: MemoryWindow[] = [];
  /**
   * Counts windows and views together, so no two pages of this object share an id.
   */
  #lastId = 0;

  constructor(collaborators: {
    displays: Displays;
    session: BrowserSession;
    requests: RequestTable;
    openExternal(address: string): void;
  }) {
    this.#displays = collaborators.displays;
    this.#session = collaborators.session;
    this.#requests = collaborators.requests;
    this.#openExternal = collaborators.openExternal;
  }

  get all(): readonly MemoryWindow[] {
    return this.#all;
  }

  ofPage(page: Page): MemoryWindow | undefined {
    // Compares by identity and looks at windows only; the page of an embedded view gives
    // undefined.
    return this.#all.find((window) => window.page === page);
  }

  create(options: WindowOptions): MemoryWindow {
    // `window` is declared further down. This callback and the next may name it because they run
    // later; called before the assignment, they would throw.
    const page = this.#page(options.page, () => window.destroy());
    const native = new ObedientWindow((color) => {
      window.backgroundColor = color;
    });
    // A given position is taken as it is; without one, the window is centred on the display that
    // is primary at this moment.
    const model = new WindowModel({
      id: page.id,
      page,
      views: new MemoryViews(),
      options,
      bounds: options.position
        ? { ...options.position, ...options.size }
        : centred(options.size, this.#displays.primary),
      end: () => {},
    });
    // `Object.assign` extends the model itself, so `window` and `model` are one and the same
    // object under two types.
    const window = Object.assign(model, {
      page,
      options,
      backgroundColor: undefined as string | undefined,
      overlay: undefined as string | undefined,
      setOverlayIcon(image: ShellImage | null, description: string) {
        // Without an image the description is dropped, even if one was passed.
        window.overlay = image ? description : undefined;
      },
      clickClose() {
        model.close();
        // Read straight after `close`, so it tells whether the window is gone by the time that
        // call returns.
        return model.isDestroyed;
      },
      change: (report: Partial<WindowReport>) => native.report(report),
      // Tells the model that its window is gone without going through `close`, which a window may
      // withstand.
      lose: () => model.closed(),
    });
    this.#all = [...this.#all, window];
    window.onClosed(() => {
      // The window leaves the list first, so listeners to the page's end or to `onAllClosed` no
      // longer find it there.
      this.#all = this.#all.filter((other) => other !== window);
      page.destroyed();
      if (this.#all.length === 0) this.#allClosed.emit();
    });
    // The subscription ends itself at the first finished load, so later loads don't report the
    // window as ready again. Nothing has been loaded yet, so `stop` is assigned by the time this
    // runs.
    const stop = page.onLoadFinished(() => {
      stop();
      model.readyToShow();
    });
    // Comes after the assignment above, because a colour that the model sets through the native
    // window is written to `window`.
    model.attach(native);
    // Announced last, so a listener can already find the window with `ofPage`.
    this.#pageCreated.emit(page);
    return window;
  }

  createView(options: ViewOptions): EmbeddedView & { page: MemoryPage } {
    // A view has no window model, so closing its page leads directly to `destroyed`.
    const page = this.#page(options, () => page.destroyed());
    this.#pageCreated.emit(page);
    return {
      page,
      setBounds() {},
      setHoles() {},
      setVisible() {},
      focus() {
        // Nothing takes this back, so `isFocused` stays true once the view has been given the
        // keyboard.
        page.wasFocused = true;
      },
      get isFocused() {
        return page.wasFocused;
      },
      destroy: () => page.close(),
    };
  }

  #page(options: PageOptions, end: () => void): MemoryPage {
    this.#lastId += 1;
    // A session named in the options goes before the shared one; the request table is the same for
    // all pages.
    return new MemoryPage({
      id: this.#lastId,
      options,
      session: options.session ?? this.#session,
      requests: this.#requests,
      openExternal: this.#openExternal,
      end,
    });
  }
}
