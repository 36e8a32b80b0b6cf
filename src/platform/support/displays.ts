/*
 * Picks the display for a point or a rectangle by scoring each one, and centres a window's size in
 * a work area.
 */
import type { Display, Point, Rectangle, Size } from '../contract/geometry.ts';

/**
 * Clamping each side at 0 keeps two negative gaps from multiplying into a false overlap.
 */
const overlap = (a: Rectangle, b: Rectangle) =>
  Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)) *
  Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y));

function distance({ x, y }: Point, area: Rectangle): number {
  // The last column is x + width - 1: for x 0 and width 1920, a point at 2000 is 81 away.
  const dx = Math.max(area.x - x, 0, x - (area.x + area.width - 1));
  const dy = Math.max(area.y - y, 0, y - (area.y + area.height - 1));
  return Math.hypot(dx, dy);
}

function best(displays: readonly Display[], score: (display: Display) => number): Display {
  const [first, ...others] = displays;
  if (!first) throw new Error('no display');
  // A tie keeps the earlier display.
  return others.reduce((a, b) => (score(b) > score(a) ? b : a), first);
}

export function nearestDisplay(displays: readonly Display[], point: Point): Display {
  return best(displays, ({ bounds }) => -distance(point, bounds));
}

/** The display that the rectangle overlaps most, or the one nearest to its middle. */
export function matchingDisplay(displays: readonly Display[], bounds: Rectangle): Display {
  const display = best(displays, (candidate) => overlap(bounds, candidate.bounds));
  // Without any overlap the scores are all 0, and `best` gave merely the first display.
  if (overlap(bounds, display.bounds) > 0) return display;
  return nearestDisplay(displays, {
    x: bounds.x + bounds.width / 2,
    y: bounds.y + bounds.height / 2,
  });
}

/**
 * A side longer than the work area starts at the area's edge.
 */
export function centred(size: Size, { workArea }: Display): Rectangle {
  return {
    x: Math.round(workArea.x + Math.max(0, workArea.width - size.width) / 2),
    y: Math.round(workArea.y + Math.max(0, workArea.height - size.height) / 2),
    ...size,
  };
}
