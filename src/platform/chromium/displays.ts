/*
 * Keeps the list of displays and answers questions about it: which is the primary one, which
 * matches a rectangle, which is nearest to a point. The list starts with one assumed screen.
 * `assume` can replace it with another, and `refresh` rebuilds it from what the browser reports.
 * Listeners of `onChange` hear only of refreshes after the first usable answer, and only when the
 * answer differs from the last.
 */
import type { Display, Displays, Point, Rectangle, Size } from '../contract/geometry.ts';
import { matchingDisplay, nearestDisplay } from '../support/displays.ts';
import { Emitter } from '../support/emitter.ts';
import type { ProtocolSession } from './browser/connection.ts';

/** The screen that is assumed until the browser has told which displays there are. */
export const UNKNOWN_SCREEN = { width: 1920, height: 1080 };

export interface ScreenDisplaysOptions {
  cursor(): Point;
  /** Settles once the browser has been asked for the first time. */
  whenKnown(): Promise<void>;
}

/** The displays as the browser sees them. */
export class ScreenDisplays implements Displays {
  readonly #with: ScreenDisplaysOptions;
  readonly #change = new Emitter();
  readonly onChange = this.#change.event;
  #all: Display[] = [];
  /**
   * The last usable answer of the browser as JSON, to tell a change from a repetition. `assume`
   * doesn't touch it.
   */
  #known = '';

  constructor(options: ScreenDisplaysOptions) {
    this.#with = options;
    this.assume(UNKNOWN_SCREEN);
  }

  get all(): Display[] {
    return this.#all;
  }
  get primary(): Display {
    // `refresh` sorts the primary screen to the front, so the first entry is the one wanted.
    const [first] = this.#all;
    return first ?? nearestDisplay([], { x: 0, y: 0 });
  }
  matching(bounds: Rectangle): Display {
    return matchingDisplay(this.#all, bounds);
  }
  nearest(point: Point): Display {
    return nearestDisplay(this.#all, point);
  }
  cursor(): Point {
    return this.#with.cursor();
  }
  whenKnown(): Promise<void> {
    return this.#with.whenKnown();
  }

  /** Sets the only display, for a browser that can't tell. */
  assume(size: Size): void {
    const whole = { x: 0, y: 0, ...size };
    this.#all = [{ id: '0', bounds: whole, workArea: whole, scaleFactor: 1 }];
  }

  /** Asks the browser again. */
  async refresh(browser: ProtocolSession): Promise<void> {
    // A failed request counts as an empty answer, and the check below then keeps the displays as
    // they are.
    const answer = await browser.send('Emulation.getScreenInfos').catch(() => undefined);
    const screenInfos = answer?.screenInfos ?? [];
    const known = JSON.stringify(screenInfos);
    if (known === this.#known || screenInfos.length === 0) return;
    // The first answer only replaces an assumption, so it is taken over without an event.
    const isFirst = this.#known === '';
    this.#known = known;
    this.#all = screenInfos
      .toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
      .map((screen) => ({
        id: screen.id,
        bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
        workArea: {
          x: screen.availLeft,
          y: screen.availTop,
          width: screen.availWidth,
          height: screen.availHeight,
        },
        scaleFactor: screen.devicePixelRatio,
      }));
    if (!isFirst) this.#change.emit();
  }
}
