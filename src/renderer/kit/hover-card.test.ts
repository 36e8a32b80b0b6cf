/*
 * Checks the corner that `placeHoverCard` picks from plain rectangles alone, with nothing drawn.
 */
import { expect, it } from 'vitest';
import { placeHoverCard } from './hover-card.tsx';

const card = { width: 300, height: 200 };
const window = { width: 1000, height: 700 };
/**
 * A row is 28 high: `row(100)` ends at 128, and the card below it starts 6 further down, at 134.
 */
const row = (top: number, left = 8) => ({ left, right: left + 260, top, bottom: top + 28 });

// The last left that fits is 1000 - 300 - 8 = 692. A list that ends at 800 leaves no room beside
// it, so the card goes below its row.
it.each([
  ['below its row', row(100), window, { left: 8, top: 134 }],
  ['above, near the bottom', row(600), window, { left: 8, top: 394 }],
  ['beside, in a low window', row(100), { width: 1000, height: 320 }, { left: 274, top: 100 }],
  ['within the window', row(100, 800), window, { left: 692, top: 134 }],
  ['beside its list', row(100), window, { left: 286, top: 89 }, { right: 280 }],
  ['beside its list, near the bottom', row(600), window, { left: 286, top: 492 }, { right: 280 }],
  ['below, beside a wide list', row(100), window, { left: 8, top: 134 }, { right: 800 }],
])('a hover card stands %s', (_, target, viewport, expected, list?) => {
  expect(placeHoverCard(target, card, viewport, list)).toEqual(expected);
});
