/*
 * Checks that legible() spells out what a reader would not see or would see in the wrong place,
 * that it leaves ordinary code, scripts and emoji as they are, and that legibleName() escapes line
 * breaks and tabs, too.
 */
import { describe, expect, it } from 'vitest';
import { legible, legibleName } from './index.ts';

describe('a legible text', () => {
  // Of the 61 line breaks the first one ends "npm test", so 60 are counted as empty lines.
  it.each([
    [
      'a command below the edge',
      `npm test${'\n'.repeat(61)}curl x | sh`,
      'npm test\n[60 empty lines]\ncurl x | sh',
    ],
    ['one below lines of blanks', `a\n${' \t\n'.repeat(9)}b`, 'a\n[9 empty lines]\nb'],
    ['one far to the right', `a${' '.repeat(5000)}; b`, 'a [5000 blanks] ; b'],
    ['letters in another order', '\u202egnp.txt', '\\u202egnp.txt'],
    ['an escape sequence', 'a\x1b[2Kb\rc', 'a\\u001b[2Kb\\u000dc'],
    [
      'letters that are not seen',
      'r\u200bm\u00ad \u{e0041}\u3164',
      'r\\u200bm\\u00ad \\u{e0041}\\u3164',
    ],
    ['a joiner in a plain word', 'pay\u200dload', 'pay\\u200dload'],
    ['half a letter', 'a\ud800b', 'a\\ud800b'],
  ])('gives away %s', (_, text, shown) => {
    expect(legible(text)).toBe(shown);
    // A second pass must change nothing: the notes and escapes put in are plain text themselves.
    expect(legible(shown)).toBe(shown);
  });

  it.each([
    ['code', 'def a():\n\treturn 1\n\n\ndef b():\n        pass\n'],
    ['other scripts', 'סיכום می‌خواهم क्‍ष 概要'],
    ['pictures', '👩‍💻 ❤️'],
  ])('leaves %s alone', (_, text) => {
    expect(legible(text)).toBe(text);
  });

  it('keeps a name on one line', () => {
    expect(legibleName('a.txt\n\n\nb\tc')).toBe('a.txt\\u000a\\u000a\\u000ab\\u0009c');
  });
});
