import type { Rectangle } from '../contract/geometry.ts';
import type { EmbeddedView, EmbeddedViews, ViewOptions } from '../contract/windows.ts';
import type { NativeWindow } from '../support/native-window.ts';
import type { NativeView, WindowSystem } from './desktop/window-system.ts';
import type { ChromiumPage } from './page/page.ts';
import { type ChromiumPages, whenPainted } from './pages.ts';

const NOWHERE: Rectangle = { x: 0, y: 0, width: 1, height: 1 };

/**
 * For so long, a page runs at full speed after somebody has seen it or begun to work in it: longer than
 * a command or a slow server may take.
 */
const REST_AFTER_MS = 30_000;

/** A page that windows show over their own. */
export class ChromiumView implements EmbeddedView {
  readonly page: ChromiumPage;
  readonly #end: () => void;
  readonly #mayRest: boolean;
  #resting: NodeJS.Timeout | undefined;
  #native: NativeView | undefined;
  #parent: NativeWindow | undefined;
  #stack: ViewStack | undefined;
  /** The window that shows the view. */
  #shownIn: NativeWindow | undefined;
  #bounds = NOWHERE;
  #holes: readonly Rectangle[] = [];
  #isVisible = true;
  #hasPainted = false;
  /** It gets the keyboard when it shows. */
  #isAwaited = false;

  constructor(options: ViewOptions, pages: ChromiumPages, system: () => WindowSystem) {
    const { page, end } = pages.create<NativeView>({
      options,
      appearance: () => {
        const title = system().canEmbed ? '' : (options.title ?? '');
        return { canBeClosed: false, title, frame: 'none' };
      },
      open: (opening, page) => system().openView(opening, page, options),
      opened: (native) => {
        this.#native = native;
        if (options.backgroundColor) native.setBackgroundColor(options.backgroundColor);
        this.#show();
      },
      mayClose: () => true,
      close: () => this.destroy(),
      ended: () => {
        this.#stack?.remove(this);
        page.destroyed();
      },
    });
    this.page = page;
    this.#end = end;
    this.#mayRest = options.backgroundThrottling ?? false;
    page.onWorked(() => this.rest());
    if (options.backgroundColor) page.setBackgroundColor(options.backgroundColor);
    whenPainted(page, () => {
      this.#hasPainted = true;
      this.#show();
    });
    pages.announce(page);
  }

  setBounds(bounds: Rectangle): void {
    this.#bounds = bounds;
    this.page.fit(bounds);
    this.#show();
  }

  setHoles(holes: readonly Rectangle[]): void {
    this.#holes = holes;
    this.#show();
  }

  setVisible(visible: boolean): void {
    this.#isVisible = visible;
    this.#show();
  }

  focus(): void {
    this.#isAwaited = this.#parent !== undefined && !this.#shownIn;
    if (this.#shownIn) this.page.focus();
  }

  get isFocused(): boolean {
    return this.#native?.hasKeyboard ?? false;
  }

  destroy(): void {
    if (this.page.isDestroyed) return;
    this.#stack?.remove(this);
    this.page.destroyed();
    this.#end();
  }

  /** Shows the view in a window, above its other views; or in none. */
  moveTo(stack: ViewStack | undefined, parent: NativeWindow | undefined): void {
    if (this.#stack !== stack) this.#stack?.remove(this);
    this.#stack = stack;
    if (parent !== this.#parent) this.#isAwaited = false;
    this.#parent = parent;
    this.#show();
  }

  raise(): void {
    if (!this.page.isDestroyed) this.#native?.raise();
  }

  /** Lets the page rest in a while, unless somebody sees it or works in it until then. */
  rest(): void {
    if (!this.#mayRest) return;
    clearTimeout(this.#resting);
    this.#native?.setUnseen?.(false);
    if (!this.#hasPainted || (this.#shownIn && this.#stack?.isInSight)) return;
    const rest = () => this.#native?.setUnseen?.(true);
    this.#resting = setTimeout(rest, REST_AFTER_MS).unref();
  }

  #show(): void {
    const parent = this.#isVisible && this.#hasPainted ? this.#parent : undefined;
    if (this.page.isDestroyed || !this.#native) return;
    this.#native.place(parent, this.#bounds, this.#holes);
    const appears = parent !== undefined && parent !== this.#shownIn;
    this.#shownIn = parent;
    this.rest();
    if (!appears) return;
    this.#stack?.appeared(this);
    if (this.#isAwaited) this.focus();
  }
}

/** The views of one window. */
export class ViewStack implements EmbeddedViews {
  #all: ChromiumView[] = [];
  #window: NativeWindow | undefined;
  #isInSight = false;

  /** Whether the window can be seen. */
  get isInSight(): boolean {
    return this.#isInSight;
  }

  set isInSight(isInSight) {
    this.#isInSight = isInSight;
    for (const view of this.#all) view.rest();
  }

  get all(): readonly EmbeddedView[] {
    return this.#all;
  }

  /** The window is on the screen. */
  attach(window: NativeWindow): void {
    this.#window = window;
    for (const view of this.#all) view.moveTo(this, window);
  }

  add(view: EmbeddedView): void {
    if (!(view instanceof ChromiumView)) return;
    this.#all = [...this.#all.filter((other) => other !== view), view];
    view.moveTo(this, this.#window);
    view.raise();
  }

  /** A view appears above all others, also when its place is below them. */
  appeared(view: ChromiumView): void {
    for (const above of this.#all.slice(this.#all.indexOf(view) + 1)) above.raise();
  }

  remove(view: EmbeddedView): void {
    if (!(view instanceof ChromiumView) || !this.#all.includes(view)) return;
    this.#all = this.#all.filter((other) => other !== view);
    view.moveTo(undefined, undefined);
  }

  /** The views outlive the window. */
  clear(): void {
    for (const view of this.#all) this.remove(view);
  }
}
