/*
 * Checks the order of five sessions under each sort, with and without the user's marks, by writing
 * their ids in a row.
 */
import { expect, it } from 'vitest';
import { type SessionMeta, sortSessions } from './index.ts';

const day = (number: number) => `2025-01-0${number}T00:00:00.000Z`;
/**
 * "soon" and "never" cannot be parsed and count as 0, the same as the first moment of 1970.
 */
const sessions = [
  { id: 'a', title: 'beta', createdAt: day(1), updatedAt: day(2) },
  { id: 'b', title: 'Alpha', createdAt: day(3), updatedAt: day(3) },
  { id: 'c', title: 'álpha', createdAt: 'soon', updatedAt: day(5) },
  { id: 'd', title: 'gamma', createdAt: day(2), updatedAt: 'never' },
  { id: 'E', title: 'delta', createdAt: '1970-01-01T00:00:00.000Z' },
];
const order = (a?: number, b?: number, c?: number): SessionMeta => ({
  a: { order: a },
  b: { order: b },
  c: { order: c },
});

// Ties go on to the last change and then to the id: "Alpha" and "álpha" are equal as names, so c
// with its later change precedes b. An order of -1 or 1.5 counts as none.
it.each([
  ['recent', {}, false, 'cbadE'],
  ['anything', {}, false, 'cbadE'],
  ['constructor', {}, false, 'cbadE'],
  ['name', {}, false, 'cbaEd'],
  ['created', {}, false, 'bdacE'],
  ['oldest', {}, false, 'adbcE'],
  ['manual', order(5, 0), false, 'bacdE'],
  ['manual', order(-1, 1.5, 7), false, 'cbadE'],
  ['recent', { a: { pinned: true }, c: { archived: true } }, false, 'abdE'],
  ['recent', { a: { pinned: 'yes' as never } }, false, 'cbadE'],
  ['recent', { a: { pinned: true, archived: true }, c: { archived: true } }, true, 'bdEac'],
])('sorts by %s with the marks %j', (sort, meta, includeArchived, ids) => {
  // A copy, to show that sorting leaves the list of the caller as it was.
  const before = [...sessions];
  const sorted = sortSessions(sessions, meta, sort, includeArchived);
  expect(sorted.map(({ id }) => id).join('')).toBe(ids);
  expect(sessions).toEqual(before);
});

it('sorts by the names that the user sees', () => {
  const shown = (title: string) => (title === 'Alpha' ? 'Neue Aufgabe' : title);
  const sorted = sortSessions(sessions, {}, 'name', false, shown);
  expect(sorted.map(({ id }) => id).join('')).toBe('caEdb');
});
