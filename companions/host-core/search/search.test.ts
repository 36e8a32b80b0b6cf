/*
 * Checks how typed text becomes an index query, and which part of a text is shown for a match.
 */
import { expect, it } from 'vitest';
import { snippet } from './snippet.ts';
import { matchExpression } from './words.ts';

it.each([
  ['log', '"log" *'],
  ['  the LOG-in  page', '"the" AND "LOG" AND "in" AND "page" *'],
  ['会话list', '"会 话 list" *'],
  ['" OR 1', '"OR" AND "1" *'],
  ['"*()', undefined],
])('the text %s is looked for as %s', (query, expression) => {
  expect(matchExpression(query)).toBe(expression);
});

/**
 * 420 characters, more than a snippet holds, so the match comes into view only if the cut moves
 * towards it.
 */
const filler = 'filler '.repeat(60);
it.each([
  ['a short text, in one line', 'a short\n\ttext', 'text', 'a short text'],
  ['the words as they were typed', `log ${filler}the log file`, 'log file', /^….*the log file$/],
  ['else the first word that occurs', `${filler}Über`, 'page uber', /^….*Über$/],
])('shows %s', (_, text, query, expected) => {
  const shown = snippet(text, query);
  expect(shown).toEqual(typeof expected === 'string' ? expected : expect.stringMatching(expected));
  expect(shown.length).toBeLessThan(210);
});
