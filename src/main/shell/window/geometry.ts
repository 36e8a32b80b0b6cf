import type { WorkPanelReservation } from '#main/core';
import type { Display, Rectangle } from '#platform';

/**
 * How the display under a window came to be another, or to have another work area: not at all, by
 * the user's hand, or because the system rearranged its displays.
 */
export type DisplayTransition = 'none' | 'user-moved' | 'os-adjusted';

export function windowBoundsEqual(a: Rectangle, b: Rectangle): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}

/** Names a display together with its work area. */
export function displayWorkAreaKey({ id, workArea }: Pick<Display, 'id' | 'workArea'>): string {
  const { x, y, width, height } = workArea;
  return [id, x, y, width, height].join(':');
}

/** The window as it would be without the reservation. */
export function baseWindowBounds(bounds: Rectangle, reservation: WorkPanelReservation): Rectangle {
  return {
    ...bounds,
    x: bounds.x - reservation.xOffset,
    width: bounds.width - reservation.width,
  };
}

/** The user's own placement of the window, after it was moved or resized. */
export function reconcileBaseWindowBounds({
  baseBounds,
  lastAppliedBounds,
  currentBounds,
  displayTransition,
  reservation,
}: {
  baseBounds: Rectangle;
  lastAppliedBounds: Rectangle;
  currentBounds: Rectangle;
  displayTransition: DisplayTransition;
  reservation: WorkPanelReservation;
}): Rectangle {
  if (displayTransition === 'os-adjusted') return baseBounds;
  if (displayTransition === 'user-moved') return baseWindowBounds(currentBounds, reservation);
  const moved = (side: keyof Rectangle) =>
    baseBounds[side] + currentBounds[side] - lastAppliedBounds[side];
  return {
    x: moved('x'),
    y: moved('y'),
    width: Math.max(0, moved('width')),
    height: Math.max(0, moved('height')),
  };
}

/** Moves the bounds into the work area. What is too large sits at its left and top edge. */
export function clampBoundsOriginToWorkArea(bounds: Rectangle, workArea: Rectangle): Rectangle {
  const inside = (start: number, size: number, areaStart: number, areaSize: number) =>
    Math.round(Math.max(areaStart, Math.min(start, areaStart + areaSize - size)));
  return {
    ...bounds,
    x: inside(bounds.x, bounds.width, workArea.x, workArea.width),
    y: inside(bounds.y, bounds.height, workArea.y, workArea.height),
  };
}

/** Shrinks the bounds to the work area, then moves them into it. */
export function clampBoundsToWorkArea(bounds: Rectangle, workArea: Rectangle): Rectangle {
  const width = Math.min(bounds.width, workArea.width);
  const height = Math.min(bounds.height, workArea.height);
  return clampBoundsOriginToWorkArea({ ...bounds, width, height }, workArea);
}
