/*
 * Checks the pure rules behind scrolling with plain numbers, without a DOM. Tables cover when a
 * list follows its end and which inputs count as scrolling; the remaining tests probe the limits
 * for loading history and for a layout to settle.
 */
import { expect, it } from 'vitest';
import { isNearTop, isUserScrollIntent, scrollFollowStep } from './follow-rules.ts';
import { initialSettleState, layoutSettleStep } from './layout-settle.ts';

const list = { scrollHeight: 1000, clientHeight: 400 };

// The end lies at 1000 - 400 = 600. Stopping at 553 leaves 47 pixels, inside the zone of 48, while
// 552 leaves exactly 48 and does not pin. A move up from 900 to 600 keeps following because it
// lands on the end.
it.each([
  ['up by a pixel', { previousScrollTop: 600, scrollTop: 599, wasPinned: true }, false],
  ['down to 47 before the end', { previousScrollTop: 100, scrollTop: 553, wasPinned: false }, true],
  [
    'down to 48 before the end',
    { previousScrollTop: 100, scrollTop: 552, wasPinned: false },
    false,
  ],
  [
    'by less than counts',
    { previousScrollTop: 600, scrollTop: 599, wasPinned: true, tolerancePx: 1 },
    true,
  ],
  [
    'up as the content became shorter',
    { previousScrollTop: 900, scrollTop: 600, wasPinned: true },
    true,
  ],
])('follows the end or lets go: %s', (_, scrolled, pinned) => {
  expect(scrollFollowStep({ ...list, ...scrolled }).pinned).toBe(pinned);
});

const nowhere = { nestedOwner: false, editable: false, interactive: false, onSurface: true };
// Tab counts even on a control, since it is decided before the interactive check that excludes the
// space bar.
it.each([
  ['wheel', {}, true],
  ['wheel', { nestedOwner: true }, false],
  ['pointerdown', {}, true],
  ['pointerdown', { interactive: true }, false],
  ['keydown', { key: 'PageUp' }, true],
  ['keydown', { key: 'Tab', interactive: true }, true],
  ['keydown', { key: 'a' }, false],
  ['keydown', { key: ' ', editable: true, interactive: true }, false],
  ['keydown', { key: ' ', interactive: true }, false],
])('tells scrolling from other input: %s %o', (type, context, isScrolling) => {
  expect(isUserScrollIntent(type, { ...nowhere, ...context })).toBe(isScrolling);
});

it('asks for earlier history at the top, but not while the end is followed', () => {
  expect(isNearTop({ ...list, scrollTop: 120 })).toBe(true);
  expect(isNearTop({ ...list, scrollTop: 121 })).toBe(false);
  expect(isNearTop({ ...list, scrollTop: 0 }, true)).toBe(false);
  // Nothing overflows here, so being pinned does not block the request.
  expect(isNearTop({ scrollHeight: 400, clientHeight: 400, scrollTop: 0 }, true)).toBe(true);
  expect(isNearTop({ scrollHeight: 0, clientHeight: 0, scrollTop: 0 })).toBe(false);
});

/** The frame in which a layout counts as settled, at 16 ms a frame. */
function framesToSettle(heightAt: (frame: number) => number): number {
  // The loop has no bound of its own; the timeout in the step ends it.
  let state = initialSettleState(0);
  for (let frame = 1; ; frame += 1) {
    const step = layoutSettleStep(
      state,
      { scrollHeight: heightAt(frame), clientHeight: 1 },
      frame * 16,
    );
    if (step.settled) return frame;
    state = step.state;
  }
}

it('settles after a few equal frames, and in any case after a while', () => {
  // Frame 1 has nothing to compare with, so frames 2 to 4 give the three equal ones.
  expect(framesToSettle(() => 5)).toBe(4);
  // The height reaches 10 in frame 10, and frames 11 to 13 repeat it.
  expect(framesToSettle((frame) => Math.min(frame, 10))).toBe(13);
  // Never stable, so time decides: frame 37 is at 592 ms, frame 38 at 608, past the limit of 600.
  expect(framesToSettle((frame) => frame)).toBe(38);
});
