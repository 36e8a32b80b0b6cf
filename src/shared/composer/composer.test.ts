/*
 * Checks the composer's text handling from typing to sending: finding the token at the caret,
 * writing and reading file mentions, swapping placeholder tokens for paths, and ranking matches.
 * Most cases are tables of input and expected output, and the placeholders defined halfway down
 * serve several of them.
 */
import { expect, it } from 'vitest';
import {
  composeFallbackPromptPaths,
  expandFileTokens,
  fileReferenceName,
  formatFileInsert,
  parseComposerToken,
  reinsertFileTokens,
  replaceComposerToken,
  scorePathMatch,
  scoreTextMatch,
  stripFileTokens,
  topMatches,
  withFileNames,
} from './index.ts';

// "|" is the caret, "[…]" the span that a choice replaces.
it.each<[string, string?, string?, string?]>([
  ['/com|mit', 'slash', 'com', '[/com]mit'],
  ['say /com|mit now', 'slash', 'com', 'say [/commit] now'],
  ['|/commit', undefined],
  ['a/b|', undefined],
  ['see @src/a|.ts', 'file', 'src/a', 'see [@src/a].ts'],
  ['x=@a|', 'file', 'a', 'x=[@a]'],
  ['x@a|', undefined],
  ['@|', 'file', '', '[@]'],
  ['@"My Docs/a|', 'file', 'My Docs/a', '[@"My Docs/a]'],
  ['@"My\nDocs|', undefined],
  ['@a "b|', undefined],
  ['|', undefined],
])('at the caret of %j stands a %s', (marked, mode, query, span) => {
  const caret = marked.indexOf('|');
  const text = marked.replace('|', '');
  const token = parseComposerToken(text, caret);
  expect(token?.mode).toBe(mode);
  if (!token) return;
  expect(token.query).toBe(query);
  // The query ends at the caret, but the span may go further: after "say " it covers all of
  // "/commit", while at the start of the text it stops at "/com".
  const found = text.slice(token.tokenStart, token.tokenEnd);
  expect(replaceComposerToken(text, token, `[${found}]`).value).toBe(span);
});

// A folder gets no closing quote and no space, so that typing can go on inside it; a file's
// mention is finished.
it.each([
  ['src/app', 'dir', '@src/app/'],
  ['My Docs', 'dir', '@"My Docs/'],
  ['My Docs/a.txt', 'file', '@"My Docs/a.txt" '],
  ['a.txt', 'file', '@a.txt '],
] as const)('%s is mentioned as %s by %s', (path, kind, text) => {
  expect(formatFileInsert(path, kind)).toBe(text);
});

// A blank name gives way to the last part of the path, and the "pasted-" prefix with its id is
// dropped.
it.each([
  ['C:\\work\\a.txt', '', 'a.txt'],
  ['/a/b', ' c/ ', 'c'],
  ['/s/pasted-4d1fd3a6-75a3-4b43-ad8f-6a4f4f9e6f0b-my.txt', '', 'my.txt'],
  ['/', undefined, '/'],
])('the file %s with the name %j is called %s', (path, name, called) => {
  expect(fileReferenceName(path, name)).toBe(called);
});

it('names the files that a prompt mentions, and nothing else', () => {
  const text =
    'read @/a/b.txt and @"C:\\my files\\c d.md", fix @src/e.ts with @types/node of me@host/f.js';
  expect(withFileNames(text)).toBe(
    'read b.txt and c d.md, fix e.ts with @types/node of me@host/f.js',
  );
});

it('is done with a long line of packages before anyone notices', () => {
  // That makes 21,000 characters, in which each quote could open or close a path.
  const line = '"@a/b",'.repeat(3000);
  const begun = process.cpuUsage();
  expect(withFileNames(line)).toBe(line);
  // Counted in microseconds of the process's own work, so the limit is two seconds, and waiting
  // for other programs does not add to it.
  expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
});

const one = { path: 'a.txt', token: '①' };
const two = { path: 'b c.txt', token: '②' };
/**
 * Without a token it has no place in the draft, so its path goes on a line at the end.
 */
const loose = { path: 'd.txt' };

it.each([
  ['①x and ②', [one, two], '@a.txt x and @"b c.txt"'],
  ['①①', [one], '@a.txt @a.txt'],
  ['read this① (①)', [one], 'read this @a.txt (@a.txt )'],
  [' see ① ', [one, loose], 'see @a.txt\n@d.txt'],
  ['', [loose, two], '@d.txt'],
])('the draft %j is sent as', (text, references, prompt) => {
  expect(composeFallbackPromptPaths(text, references)).toBe(prompt);
});

it('takes the longer of two tokens out whole', () => {
  const references = [
    { path: 'a', token: '@a' },
    { path: 'a.txt', token: '@a.txt' },
  ];
  expect(stripFileTokens('x @a.txt y @a', references)).toBe('x  y ');
  // In a replacement string "$&" stands for the matched text, so the path must be put in
  // literally.
  expect(expandFileTokens('$& ①', [{ path: '$&', token: '①' }])).toBe('$& @$&');
});

// A token keeps its relative place: 5 of 9 characters before it become 8 of 14, after "repair t".
// Tokens already in the edited text are placed anew, unless the source has none.
it.each([
  ['mend ① now', 'repair the bug', 'repair t①he bug'],
  ['mend ①', 'repair it', 'repair it①'],
  ['①②', 'look', '①②look'],
  ['①mend②', '②rep①air', '①repair②'],
  ['😀①😀', 'abcd', 'ab①cd'],
  ['plain', 'edited ①', 'edited ①'],
])('the tokens of %j come back into %j', (source, edited, result) => {
  expect(reinsertFileTokens(source, edited, [one, two, loose])).toBe(result);
});

// The start of the text scores 100, a place further in 50, and scattered letters 10. The end of a
// range is exclusive.
it.each([
  ['', 'code', 0, []],
  ['Co', 'code', 100, [[0, 2]]],
  ['de', 'code', 50, [[2, 4]]],
  ['ode', 'c/ode', 50, [[2, 5]]],
  [
    'cd',
    'code',
    10,
    [
      [0, 1],
      [2, 3],
    ],
  ],
  ['x', 'code', undefined, undefined],
])('the text match of %j in %j', (query, text, score, ranges) => {
  expect(scoreTextMatch(query, text)).toEqual(score === undefined ? undefined : { score, ranges });
});

// The file name counts before its folders, which is why "pp" is marked at 9 and not at 1. Ranges
// still count from the start of the path, and a folder gets 10 on top: 100 + 10 = 110.
it.each([
  ['App.ts', 'src/app.ts', 'file', 100, [[4, 10]]],
  ['app', 'src/app.ts', 'file', 80, [[4, 7]]],
  ['pp', 'app/pp2/app.ts', 'file', 50, [[9, 11]]],
  ['src/a', 'src/app.ts', 'file', 30, [[0, 5]]],
  [
    'sats',
    'src/app.ts',
    'file',
    10,
    [
      [0, 1],
      [4, 5],
      [8, 10],
    ],
  ],
  ['', 'src', 'dir', 10, []],
  ['src', 'src', 'dir', 110, [[0, 3]]],
  ['xyz', 'src', 'dir', undefined, undefined],
] as const)('the path match of %j in %s (%s)', (query, path, kind, score, ranges) => {
  const match = score === undefined ? undefined : { score, ranges };
  expect(scorePathMatch(query, path, kind)).toEqual(match);
});

it('keeps the best few, equal ones in their order', () => {
  const items = ['b1', 'aa1', 'b2', 'a1', 'c1'];
  // Dropping the digit makes "b1" and "b2" equal. Among equal scores the shorter text leads, so
  // "aa1" comes last and falls out at a limit of 4.
  const score = (item: string) => ({ score: item === 'c1' ? 9 : 1, text: item.slice(0, -1) });
  expect(topMatches(items, 4, score)).toEqual(['c1', 'a1', 'b1', 'b2']);
  expect(topMatches(items, 0, score)).toEqual([]);
});
