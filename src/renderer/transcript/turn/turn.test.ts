import { expect, it } from 'vitest';
import { prefixOf, revealed, revealStep } from './smooth-reveal.ts';

/** How far a text of this length is shown after so many frames. */
function lengthAfter(frames: number, textLength: number): number {
  let reveal = revealed(0);
  for (let frame = 1; frame <= frames; frame += 1) {
    reveal = revealStep(reveal, textLength, (frame * 1000) / 60);
  }
  return reveal.length;
}

it('catches up with what arrives in bulk, and then goes on as one reads', () => {
  expect(lengthAfter(2, 300)).toBe(10);
  expect(lengthAfter(61, 3000)).toBeGreaterThan(2500);
  // About a character a frame.
  expect(lengthAfter(21, 30)).toBeGreaterThan(18);
  expect(lengthAfter(21, 30)).toBeLessThan(22);
  expect(lengthAfter(60, 30)).toBe(30);
});

it('shows no half of a character', () => {
  expect(prefixOf('a😀b', 2)).toBe('a😀');
  expect(prefixOf('a😀b', 1)).toBe('a');
  expect(prefixOf('', 0)).toBe('');
});
