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

/** The parts of an area that none of the rectangles covers, from the top down. They do not overlap. */
export function uncoveredParts(area: Size, covers: readonly Rectangle[]): Rectangle[] {
  const clipped = covers
    .map(({ x, y, width, height }) => ({
      left: Math.max(0, x),
      top: Math.max(0, y),
      right: Math.min(area.width, x + width),
      bottom: Math.min(area.height, y + height),
    }))
    .filter(({ left, top, right, bottom }) => right > left && bottom > top)
    .sort((one, other) => one.left - other.left);
  const edges = new Set([0, area.height, ...clipped.flatMap(({ top, bottom }) => [top, bottom])]);
  const rows = [...edges].sort((one, other) => one - other);
  return rows.slice(1).flatMap((bottom, index) => {
    const y = rows[index] ?? 0;
    const parts: Rectangle[] = [];
    let x = 0;
    for (const cover of clipped) {
      if (cover.top >= bottom || cover.bottom <= y) continue;
      if (cover.left > x) parts.push({ x, y, width: cover.left - x, height: bottom - y });
      x = Math.max(x, cover.right);
    }
    if (x < area.width) parts.push({ x, y, width: area.width - x, height: bottom - y });
    return parts;
  });
}
