/*
 * Checks the arithmetic of zooming, dragging and wheel units with plain numbers, without drawing
 * anything.
 */
import { expect, it } from 'vitest';
import { clampOffset, clampZoom, fitScale, wheelPixels, zoomRange } from './zoom.ts';

const room = { width: 800, height: 600 };

// The fit of the huge picture is 800 / 16000 = 0.05, below the usual least of 0.1, so the range
// reaches down to it.
it.each([
  ['a small picture opens as large as it is', { width: 80, height: 60 }, 1, 0.1],
  ['a large one opens whole', { width: 1600, height: 600 }, 0.5, 0.1],
  ['a huge one can be made as small as fits', { width: 16_000, height: 600 }, 0.05, 0.05],
])('%s', (_, image, fit, least) => {
  expect(fitScale(image, room)).toBe(fit);
  expect(zoomRange(fit)).toEqual({ least, most: 8 });
  expect(clampZoom(9, fit)).toBe(8);
});

// Across, the limit is (800 + 400) / 2 - 32 = 568. Down, half the height is less than 32, so it is
// (600 + 20) / 2 - 10 = 300.
it('keeps a part of the picture in view, however far it is dragged', () => {
  const drawn = { width: 400, height: 20 };
  expect(clampOffset({ x: 9999, y: -9999 }, drawn, room)).toEqual({ x: 568, y: -300 });
  expect(clampOffset({ x: 10, y: 0 }, drawn, room)).toEqual({ x: 10, y: 0 });
});

it.each([
  ['pixels', 0, { x: 1, y: 2 }],
  ['lines', 1, { x: 16, y: 32 }],
  ['pages', 2, { x: 800, y: 1200 }],
])('reads a wheel that counts in %s', (_, deltaMode, pixels) => {
  expect(wheelPixels({ deltaX: 1, deltaY: 2, deltaMode }, room)).toEqual(pixels);
});
