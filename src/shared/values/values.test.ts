import { expect, test } from 'vitest';
import { cutText } from './index.ts';

test.each([
  ['abc', 3, 'abc', 'abc'],
  ['abc', 2, 'ab', 'bc'],
  ['a😀😀b', 2, 'a', 'b'],
  ['a😀😀b', 3, 'a😀', '😀b'],
  ['😀', 1, '', ''],
  ['😀', 0, '', ''],
] as const)('cuts %j to %d without parting a character', (text, limit, start, end) => {
  expect(cutText(text, limit)).toBe(start);
  expect(cutText(text, limit, 'end')).toBe(end);
});
