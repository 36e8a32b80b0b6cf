import type { Event } from './events.ts';

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

/** In device-independent pixels of the whole desktop. */
export interface Rectangle extends Point, Size {}

export interface Display {
  id: string;
  bounds: Rectangle;
  /** Without taskbar and menu bar. */
  workArea: Rectangle;
  scaleFactor: number;
}

export interface Displays {
  /** Settles once the members tell what is there; until then they tell what is likely. */
  whenKnown(): Promise<void>;
  readonly primary: Display;
  readonly all: Display[];
  /** The display that the rectangle overlaps most, or the nearest one. */
  matching(bounds: Rectangle): Display;
  nearest(point: Point): Display;
  cursor(): Point;
  /** A display came, went, or changed its size, place or scale. */
  readonly onChange: Event;
}
