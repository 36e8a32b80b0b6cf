/*
 * Checks that opaqueParts covers the solid pixels of small drawn patterns with the expected
 * rectangles, order included. Each pattern becomes a PNG in memory first.
 */
import { PNG } from 'pngjs';
import { expect, it } from 'vitest';
import { opaqueParts } from './opaque-parts.ts';

it.each([
  { rows: ['....', '....'], parts: [] },
  { rows: ['####', '####'], parts: [[0, 0, 4, 2]] },
  {
    name: 'round corners',
    rows: ['.##.', '####', '####', '.##.'],
    parts: [
      [1, 0, 2, 1],
      [0, 1, 4, 2],
      [1, 3, 2, 1],
    ],
  },
  {
    name: 'two in a row',
    rows: ['#..#', '#...'],
    parts: [
      [0, 0, 1, 2],
      [3, 0, 1, 1],
    ],
  },
])('covers $rows', ({ rows, parts }) => {
  const picture = new PNG({ width: rows[0]?.length ?? 0, height: rows.length });
  for (const [index, pixel] of [...rows.join('')].entries()) {
    // Sets only the alpha byte, the fourth of each pixel; 100 is below the 128 that counts as
    // covered.
    picture.data[index * 4 + 3] = pixel === '#' ? 255 : 100;
  }
  expect(
    opaqueParts(PNG.sync.write(picture)).map(({ x, y, width, height }) => [x, y, width, height]),
  ).toEqual(parts);
});
