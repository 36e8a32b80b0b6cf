/*
 * Checks how held entries are picked for a query and which page buttons a pager gets. Both
 * functions are pure, so each case passes plain data and compares ids, names or numbers, with no
 * rendering or waiting.
 */
import { expect, it } from 'vitest';
import { matchingEntries, pageButtons } from './entries.ts';

const entry = (id: string, name = id) => ({ id, name });

it.each([
  ['looks through what is held', 'tide ta', '', ['tables']],
  ['narrows the last answer at once', ' Tide Ta', 'tide', ['tables']],
  ['keeps the last answer until there is another', 'map', 'tide', ['tides', 'tables']],
])('%s', (_, query, foundFor, ids) => {
  const found = [entry('tides', 'Tides'), entry('tables', 'Tide tables')];
  const held = { builtIn: [], found, foundFor };
  const shown = matchingEntries(held, query, ({ name }) => [name, undefined]);
  expect(shown.map(({ id }) => id)).toEqual(ids);
});

it('shows built-in entries first, and no found one in their place', () => {
  const builtIn = [entry('memory', 'Built in')];
  const found = [entry('web'), entry('memory', 'From a registry')];
  const shown = matchingEntries({ builtIn, found, foundFor: '' }, '', () => []);
  expect(shown.map(({ name }) => name)).toEqual(['Built in', 'web']);
});

// A 0 marks a gap even where one page is left out: page 5 of 10 has 3 to 7 around it and 9 and 10
// at the end, so only 8 is missing.
it.each([
  [3, 3, [1, 2, 3]],
  [5, 10, [1, 2, 3, 4, 5, 6, 7, 0, 9, 10]],
  [6, 12, [1, 2, 0, 4, 5, 6, 7, 8, 0, 11, 12]],
])('page %i of %i has the buttons %j', (page, last, buttons) => {
  expect(pageButtons(page, last)).toEqual(buttons);
});
