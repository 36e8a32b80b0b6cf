/*
 * Checks the arithmetic that brings windows into a work area and that separates the user's
 * placement from the room reserved beside it.
 */
import { expect, it } from 'vitest';
import {
  baseWindowBounds,
  clampBoundsOriginToWorkArea,
  clampBoundsToWorkArea,
  displayWorkAreaKey,
  reconcileBaseWindowBounds,
} from './geometry.ts';

const rectangle = ([x = 0, y = 0, width = 0, height = 0]: number[]) => ({ x, y, width, height });
const AREA = rectangle([0, 25, 1920, 1055]);

// The right edge allows x up to 1920 - 800 = 1120, the bottom y up to 25 + 1055 - 600 = 480. A
// window larger than the area goes to its left and top edge.
it.each([
  ['fits', [100, 100, 800, 600], [100, 100, 800, 600], [100, 100, 800, 600]],
  ['hangs out', [1500.4, 900, 800, 600], [1120, 480, 800, 600], [1120, 480, 800, 600]],
  ['is too large', [50, 0, 2000, 1200], [0, 25, 2000, 1200], [0, 25, 1920, 1055]],
])('a window that %s is brought into the work area', (_case, bounds, moved, shrunk) => {
  expect(clampBoundsOriginToWorkArea(rectangle(bounds), AREA)).toEqual(rectangle(moved));
  expect(clampBoundsToWorkArea(rectangle(bounds), AREA)).toEqual(rectangle(shrunk));
});

it('names a display by its work area too', () => {
  expect(displayWorkAreaKey({ id: '2', workArea: AREA })).toBe('2:0:25:1920:1055');
});

it('knows the place of a window apart from the room held beside it', () => {
  const reservation = { width: 300, xOffset: -40 };
  const baseBounds = rectangle([100, 100, 1200, 800]);
  const lastAppliedBounds = rectangle([60, 100, 1500, 800]);
  const currentBounds = rectangle([70, 90, 1550, 780]);
  expect(baseWindowBounds(lastAppliedBounds, reservation)).toEqual(baseBounds);
  const after = (displayTransition: 'none' | 'user-moved' | 'os-adjusted') =>
    reconcileBaseWindowBounds({
      baseBounds,
      lastAppliedBounds,
      currentBounds,
      displayTransition,
      reservation,
    });
  // A move by the system leaves the user's placement alone.
  expect(after('os-adjusted')).toEqual(baseBounds);
  // Adds the change since the last applied bounds: x is 100 + 70 - 60, the width 1200 + 1550 -
  // 1500.
  expect(after('none')).toEqual(rectangle([110, 90, 1250, 780]));
  // Takes the reservation off the current bounds instead: 70 + 40 and 1550 - 300.
  expect(after('user-moved')).toEqual(rectangle([110, 90, 1250, 780]));
});
