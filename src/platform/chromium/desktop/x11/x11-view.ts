import type { Unsubscribe } from '../../../contract/events.ts';
import { type Rectangle, uncoveredParts } from '../../../contract/geometry.ts';
import type { NativeWindow } from '../../../support/native-window.ts';
import type { NativeView } from '../window-system.ts';
import type { XServer } from './server.ts';
import { X11Window } from './x11-window.ts';

/** Larger than any window. */
const WHOLE: Rectangle = { x: 0, y: 0, width: 32_767, height: 32_767 };

/** A window of the browser that stands inside another one, where no window manager sees it. */
export class X11View implements NativeView {
  readonly #server: XServer;
  readonly #id: number;
  readonly #limbo: number;
  readonly #scale: number;
  #parent: X11Window | undefined;
  #unfollow: Unsubscribe = () => {};
  #place: Rectangle = { x: 0, y: 0, width: 1, height: 1 };
  #hasHoles = false;

  constructor(server: XServer, id: number, limbo: number, scale: number) {
    this.#server = server;
    this.#id = id;
    this.#limbo = limbo;
    this.#scale = scale;
  }

  setBackgroundColor(color: string): void {
    const backgroundPixel = Number.parseInt(color.slice(1, 7), 16);
    this.#server.client.ChangeWindowAttributes(this.#id, { backgroundPixel });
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
      this.#parent = parent;
      const { x, y } = this.#place;
      client.ReparentWindow(this.#id, parent?.id ?? this.#limbo, parent ? x : 0, parent ? y : 0);
      this.#unfollow = parent?.onReport(() => this.#tellPlace()) ?? (() => {});
    }
    if (!parent) {
      // Drawn in its size, the page does not jump when it shows.
      const { width, height } = this.#place;
      client.ConfigureWindow(this.#id, { width, height });
      return;
    }
    client.ConfigureWindow(this.#id, this.#place);
    client.MapWindow(this.#id);
    this.#tellPlace();
  }

  raise(): void {
    this.#server.client.ConfigureWindow(this.#id, { stackMode: 0 });
  }

  /** The parts stay as they are when the window grows, so there are none without a hole. */
  #cutOut(holes: readonly Rectangle[]): void {
    if (holes.length === 0 && !this.#hasHoles) return;
    this.#hasHoles = holes.length > 0;
    const parts = this.#hasHoles ? uncoveredParts(this.#place, holes) : [WHOLE];
    this.#server.setShape(this.#id, parts);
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
