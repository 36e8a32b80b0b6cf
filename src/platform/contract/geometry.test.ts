/*
 * Runs `uncoveredParts` on an area of 400 by 46 and compares the remaining rectangles as lists of
 * x, y, width and height, so their order counts too.
 */
import { expect, it } from 'vitest';
import { uncoveredParts } from './geometry.ts';

// The button reaches from 10 to 30 downwards, so its edges cut the area into rows 10, 20 and 16
// high.
it.each([
  { name: 'nothing', covers: [], parts: [[0, 0, 400, 46]] },
  {
    name: 'a button',
    covers: [[100, 10, 40, 20]],
    parts: [
      [0, 0, 400, 10],
      [0, 10, 100, 20],
      [140, 10, 260, 20],
      [0, 30, 400, 16],
    ],
  },
  {
    name: 'two that overlap, one of them over the edge',
    covers: [
      [40, -5, 40, 60],
      [10, 0, 40, 46],
    ],
    parts: [
      [0, 0, 10, 46],
      [80, 0, 320, 46],
    ],
  },
  { name: 'everything', covers: [[-1, -1, 500, 500]], parts: [] },
])('leaves of an area what $name does not cover', ({ covers, parts }) => {
  const rectangles = covers.map(([x = 0, y = 0, width = 0, height = 0]) => ({
    x,
    y,
    width,
    height,
  }));
  const left = uncoveredParts({ width: 400, height: 46 }, rectangles);
  expect(left.map(({ x, y, width, height }) => [x, y, width, height])).toEqual(parts);
});
