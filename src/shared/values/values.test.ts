/*
 * Tries the text helpers where they could break: cuts inside an emoji, and lists a thousand levels
 * deep.
 */
import { expect, test } from 'vitest';
import { cutText, readableJson, stringOf } from './index.ts';

test.each([
  ['abc', 3, 'abc', 'abc'],
  ['abc', 2, 'ab', 'bc'],
  ['a😀😀b', 2, 'a', 'b'],
  ['a😀😀b', 3, 'a😀', '😀b'],
  ['😀', 1, '', ''],
  ['😀', 0, '', ''],
] as const)('cuts %j to %d without parting a character', (text, limit, start, end) => {
  // For 'a😀😀b' and 2, the cut would part the first emoji, so it moves back to 1 and leaves 'a'.
  expect(cutText(text, limit)).toBe(start);
  expect(cutText(text, limit, 'end')).toBe(end);
});

test('makes texts of plain values, and none of lists that stand in a thousand others', () => {
  expect([7, false, null, undefined].map((value) => stringOf(value, '-'))).toEqual([
    '7',
    'false',
    '-',
    '-',
  ]);
  expect(stringOf(['a', 1, null])).toBe('a,1,');
  const deep = JSON.parse(`${'["",'.repeat(1000)}${Array(1e5).fill(0)}${']'.repeat(1000)}`);
  expect(stringOf(deep)).toBe(',');
  // Beyond 20 levels there is no indentation; otherwise each of the 100,000 zeros would bring some
  // 2,000 spaces.
  expect(readableJson(deep).length).toBeLessThan(3e5);
  expect(readableJson({ a: [1] })).toBe('{\n  "a": [\n    1\n  ]\n}');
});
