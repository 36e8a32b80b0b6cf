import x11, { type XEvent } from 'x11';
import type { Unsubscribe } from '../../../contract/events.ts';
import { type Rectangle, uncoveredParts } from '../../../contract/geometry.ts';
import type { NativeWindow } from '../../../support/native-window.ts';
import type { NativeView } from '../window-system.ts';
import { FOCUS_FROM, type XServer } from './server.ts';
import { X11Window } from './x11-window.ts';

/** Larger than any window. */
const WHOLE: Rectangle = { x: 0, y: 0, width: 32_767, height: 32_767 };

export interface X11ViewOptions {
  server: XServer;
  id: number;
  /** The window that holds what nobody is to see. */
  limbo: number;
  /** Pixels of the screen for one of the application's. */
  scale: number;
  /** Gives a window the keyboard before a press on another one, which it stands in, arrives there. */
  focusOnPress(frame: number, window: number): void;
}

/**
 * A window of the browser that stands inside another one, where no window manager sees it. Pages may
 * move and size their windows, so between the two stands a frame of our own, which holds this one.
 */
export class X11View implements NativeView {
  readonly #server: XServer;
  readonly #id: number;
  readonly #frame: number;
  readonly #limbo: number;
  readonly #scale: number;
  #parent: X11Window | undefined;
  #unfollow: Unsubscribe = () => {};
  #place: Rectangle = { x: 0, y: 0, width: 1, height: 1 };
  #hasHoles = false;
  #isUnseen = false;
  hasKeyboard = false;

  constructor({ server, id, limbo, scale, focusOnPress }: X11ViewOptions) {
    this.#server = server;
    this.#id = id;
    this.#limbo = limbo;
    this.#scale = scale;
    const { client } = server;
    this.#frame = client.AllocID();
    client.CreateWindow(this.#frame, limbo, 0, 0, 1, 1, 0, 0, 0, 0, {
      eventMask: x11.eventMask.SubstructureRedirect,
    });
    server.listen(id, (event) => this.#hear(event));
    client.ReparentWindow(id, this.#frame, 0, 0);
    client.MapWindow(id);
    this.#keepKeysAway();
    focusOnPress(this.#frame, id);
  }

  /**
   * The server gives a key to whatever stands under the pointer within the window that has the
   * keyboard. This window lets none through, and so the key goes where the keyboard is.
   */
  #keepKeysAway(): void {
    const { client } = this.#server;
    const { KeyPress, KeyRelease } = x11.eventMask;
    const shield = client.AllocID();
    const { width, height } = WHOLE;
    client.CreateWindow(shield, this.#id, 0, 0, width, height, 0, 0, x11.InputOnly, 0, {
      doNotPropagateMask: KeyPress | KeyRelease,
    });
    client.MapWindow(shield);
  }

  setBackgroundColor(color: string): void {
    const backgroundPixel = Number.parseInt(color.slice(1, 7), 16);
    for (const window of [this.#frame, this.#id]) {
      this.#server.client.ChangeWindowAttributes(window, { backgroundPixel });
    }
  }

  place(window: NativeWindow | undefined, bounds: Rectangle, holes: readonly Rectangle[]): void {
    const { client } = this.#server;
    const parent = window instanceof X11Window ? window : undefined;
    const pixels = (own: number) => Math.round(own * this.#scale);
    this.#place = {
      x: pixels(bounds.x),
      y: pixels(bounds.y),
      width: Math.max(1, pixels(bounds.width)),
      height: Math.max(1, pixels(bounds.height)),
    };
    this.#cutOut(
      holes.map(({ x, y, width, height }) => ({
        x: pixels(x) - this.#place.x,
        y: pixels(y) - this.#place.y,
        width: pixels(width),
        height: pixels(height),
      })),
    );
    if (parent !== this.#parent) {
      this.#unfollow();
      if (this.#parent?.typedInto === this.#id) this.#parent.typedInto = undefined;
      this.#parent = parent;
      const { x, y } = this.#place;
      client.ReparentWindow(this.#frame, parent?.id ?? this.#limbo, parent ? x : 0, parent ? y : 0);
      this.#unfollow = parent?.onReport(() => this.#tellPlace()) ?? (() => {});
    }
    const { width, height } = this.#place;
    // Also where nobody sees it: drawn in its size, the page does not jump when it shows.
    client.ConfigureWindow(this.#id, { width, height });
    if (!parent) return;
    client.ConfigureWindow(this.#frame, this.#place);
    client.MapWindow(this.#frame);
    this.#tellPlace();
  }

  raise(): void {
    this.#server.client.ConfigureWindow(this.#frame, { stackMode: 0 });
  }

  /** The browser believes what a window manager would write on the window. */
  setUnseen(isUnseen: boolean): void {
    if (isUnseen === this.#isUnseen) return;
    this.#isUnseen = isUnseen;
    const states = isUnseen ? [this.#server.atom('_NET_WM_STATE_HIDDEN')] : [];
    this.#server.setWords(this.#id, '_NET_WM_STATE', 'ATOM', states);
  }

  #hear({ name, detail }: XEvent): void {
    const { client } = this.#server;
    const isFocus = name === 'FocusIn' || name === 'FocusOut';
    if (isFocus && Object.values(FOCUS_FROM).includes(detail)) {
      this.hasKeyboard = name === 'FocusIn';
      if (this.hasKeyboard && this.#parent) this.#parent.typedInto = this.#id;
    }
    // A page that wants another place or size is told again which it has.
    if (name === 'ConfigureRequest') this.#tellPlace();
    // A window manager that has taken the window for one of its own hides it when it lets go.
    else if (name === 'MapRequest' || name === 'UnmapNotify') client.MapWindow(this.#id);
    else if (name === 'DestroyNotify') {
      this.#unfollow();
      this.#server.forget(this.#id);
      client.DestroyWindow(this.#frame);
    }
  }

  /** The parts stay as they are when the window grows, so there are none without a hole. */
  #cutOut(holes: readonly Rectangle[]): void {
    if (holes.length === 0 && !this.#hasHoles) return;
    this.#hasHoles = holes.length > 0;
    const parts = this.#hasHoles ? uncoveredParts(this.#place, holes) : [WHOLE];
    this.#server.setShape(this.#frame, parts);
  }

  /** The browser has to know where on the screen its own menus belong. */
  #tellPlace(): void {
    if (!this.#parent) return;
    const { bounds } = this.#parent;
    const { x, y, width, height } = this.#place;
    this.#server.tellPlace(this.#id, {
      x: Math.round(bounds.x * this.#scale) + x,
      y: Math.round(bounds.y * this.#scale) + y,
      width,
      height,
    });
  }
}
