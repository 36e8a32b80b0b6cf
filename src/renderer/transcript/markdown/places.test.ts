/*
 * Checks how an address in a text is understood: which local file it means, whether it is a video,
 * where bare addresses are cut out, and what a nested link leads to. Each case hands plain strings
 * to one function of places.ts, so no case depends on another.
 */
import { describe, expect, it } from 'vitest';
import {
  isVideoReference,
  localFilePath,
  splitBareAddresses,
  unwrapParenthesizedLink,
} from './places.ts';

const ROOT = '/home/ada/atlas';

describe('the file of this computer that an address means', () => {
  it.each([
    ['file:///tmp/a%20b.png', '/tmp/a b.png'],
    ['file:///C:/pics/a.png', 'C:/pics/a.png'],
    ['file://other/share/a.png', undefined],
    ['//other/share/a.png', undefined],
    ['/\\other\\share\\a.png', undefined],
    ['/%5Cother/share/a.png', undefined],
    ['file:///%5Cother/share/a.png', undefined],
    ['C:\\pics\\a.png', 'C:\\pics\\a.png'],
    [`${ROOT}/docs/a.png`, `${ROOT}/docs/a.png`],
    ['docs/a.png', 'docs/a.png'],
    ['./a.png', 'docs/a.png'],
    ['../../a.png', undefined],
    ['~/a.png', undefined],
    ['javascript:alert(1)', undefined],
    ['100%.png', undefined],
  ])('%s', (address, path) => {
    // With "docs" as base, "./a.png" becomes docs/a.png, while "../../a.png" climbs out of the
    // root and gives nothing. "100%.png" can't be decoded, so it gives nothing either.
    expect(localFilePath(address, ROOT, 'docs')).toBe(path);
  });
});

it.each([
  ['out/film.MOV', true],
  ['https://a.example/film.mp4?x=1', true],
  ['https://a.example/?film.mp4', false],
  ['film.md', false],
])('whether %s is a video: %s', (address, isVideo) => {
  // On the web only the path counts, so "?x=1" hides no ending and "?film.mp4" is none.
  expect(isVideoReference(address)).toBe(isVideo);
});

it.each([
  ['See www.a.example/b?c=1. Or', 'See [www.a.example/b?c=1]. Or'],
  ['(www.a.example)', '([www.a.example])'],
  ['ada@mail.example, eve', '[ada@mail.example], eve'],
  [
    'https://a.example/?to=ada@b.example www.c.example',
    'https://a.example/?to=ada@b.example [www.c.example]',
  ],
  ['left-pad@1.3.0 and @src/www.md', 'left-pad@1.3.0 and @src/www.md'],
])('the addresses without a scheme in "%s"', (text, expected) => {
  // Brackets mark the parts with a url; joining them all also shows that no character was lost.
  const marked = splitBareAddresses(text).map((part) => (part.url ? `[${part.text}]` : part.text));
  expect(marked.join('')).toBe(expected);
});

it('finds the address of a link that was put into another', () => {
  expect(unwrapParenthesizedLink('([docs](https://a.example/b))')).toBe('https://a.example/b');
  expect(unwrapParenthesizedLink('docs/(a).md')).toBe('docs/(a).md');
});
