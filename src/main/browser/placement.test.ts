/*
 * Checks how a measured hole becomes the page's place in window pixels, and which values pass as a
 * rectangle. The table keeps one view, 400 by 300 at (100, 50), and varies only the zoom and the
 * hole.
 */
import { expect, it } from 'vitest';
import { asRect, clampGuestBounds } from './placement.ts';

const bounds = { x: 100, y: 50, width: 400, height: 300 };
const measuredIn = { width: 400, height: 300 };

it.each([
  ['as it is told', 1, { x: 0, y: 36, width: 400, height: 264 }, [100, 86, 400, 264]],
  ['in pixels of the window', 2, { x: 0, y: 18, width: 200, height: 132 }, [100, 86, 400, 264]],
  ['cut to the view', 1, { x: -50, y: -50, width: 9000, height: 9000 }, [100, 50, 400, 300]],
  ['nowhere outside the view', 1, { x: 500, y: 0, width: 90, height: 90 }, undefined],
  ['nowhere without room', 1, { x: 0, y: 36, width: 400, height: 0 }, undefined],
])('lays the page %s', (_, zoom, inView, place) => {
  const [x, y, width, height] = place ?? [];
  const expected = place && { x, y, width, height };
  expect(clampGuestBounds({ bounds, zoom }, { inView, measuredIn })).toEqual(expected);
});

it('lets the page grow with the view until the hole is measured again', () => {
  const hole = { inView: { x: 0, y: 36, width: 400, height: 264 }, measuredIn };
  // The view is now 100 wider and 100 lower in height than when measured, and the hole's far edges
  // follow: right is 100 + min(500, 400 + 100) = 600, bottom is 50 + min(200, 300 - 100) = 250,
  // and 250 - 86 leaves 164.
  const grown = { ...bounds, width: 500, height: 200 };
  expect(clampGuestBounds({ bounds: grown, zoom: 1 }, hole)).toEqual({
    x: 100,
    y: 86,
    width: 500,
    height: 164,
  });
});

it('takes no hole that is no rectangle', () => {
  expect(asRect({ x: 0, y: 0, width: 1 })).toBeUndefined();
  expect(asRect('everything')).toBeUndefined();
  expect(asRect({ x: 0, y: 0, width: Number.POSITIVE_INFINITY, height: 1 })).toBeUndefined();
});
