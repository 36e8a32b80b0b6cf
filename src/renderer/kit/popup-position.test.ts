/*
 * Checks the arithmetic of both placing functions on plain numbers, without a page. The expected
 * values follow from the window below, the margin of 8 and the gap of 6.
 */
import { describe, expect, it } from 'vitest';
import { anchoredPosition, clampPopupPosition } from './popup-position.ts';

const viewport = { width: 1000, height: 700 };

function anchorAt(left: number, top: number, width = 80, height = 32) {
  return { left, top, width, right: left + width, bottom: top + height };
}

describe('a popup beside its anchor', () => {
  const popup = { width: 200, height: 300 };
  // Below is 132 + 6 = 138, and the lowest top is 700 - 300 - 8 = 392. An anchor at 600 would need
  // 638, so the popup goes above: 600 - 300 - 6 = 294. With an anchor from 250 to 450 both 456 and
  // -56 fail, and the preferred 456 is held at 392.
  it.each([
    ['below it', anchorAt(100, 100), {}, { left: 100, top: 138 }],
    ['in line with its end', anchorAt(500, 100), { align: 'end' }, { left: 380, top: 138 }],
    ['above it where there is no room below', anchorAt(100, 600), {}, { left: 100, top: 294 }],
    [
      'below it where there is none above',
      anchorAt(100, 50),
      { side: 'top' },
      { left: 100, top: 88 },
    ],
    [
      'pushed inside where neither side has room',
      anchorAt(100, 250, 80, 200),
      {},
      { left: 100, top: 392 },
    ],
    ['away from the edges', anchorAt(960, 100), {}, { left: 792, top: 138 }],
    [
      'as wide as it',
      anchorAt(10, 100, 400),
      { matchAnchorWidth: true },
      { left: 10, top: 138, width: 400 },
    ],
    ['nowhere once it has left the window', anchorAt(100, -40), {}, undefined],
  ] as const)('stands %s', (_, anchor, options, expected) => {
    // Spread before the options of a case, so that those win.
    const usual = { align: 'start', side: 'bottom', matchAnchorWidth: false } as const;
    expect(anchoredPosition({ anchor, popup, viewport, ...usual, ...options })).toEqual(expected);
  });
});

it.each([
  [
    { x: 20, y: 30 },
    { left: 20, top: 30 },
  ],
  [
    { x: 990, y: 690 },
    { left: 792, top: 592 },
  ],
  [
    { x: 0, y: 0 },
    { left: 8, top: 8 },
  ],
])('a menu at %o is pushed inside the window', (point, expected) => {
  expect(clampPopupPosition(point, { width: 200, height: 100 }, viewport)).toEqual(expected);
});

// The upper bound for the left is 1000 - 2000 - 8 = -1008, less than the margin: the lower bound
// has to win.
it('a menu larger than the window keeps the margin at its start', () => {
  const menu = { width: 2000, height: 900 };
  expect(clampPopupPosition({ x: 50, y: 50 }, menu, viewport)).toEqual({ left: 8, top: 8 });
});
