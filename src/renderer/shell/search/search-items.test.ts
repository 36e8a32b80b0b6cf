/*
 * Checks which rows `searchItems` builds and in what order, and how `readableSnippet` cleans and
 * cuts a text. The helper `search` fills in empty sources, so a test names only what it is about,
 * and it reduces the rows to their keys, so order and repeats show at once. The texts come from
 * the translator, so the tests of commands and settings also depend on its wording.
 */
import { expect, it } from 'vitest';
import { translator } from '#renderer/foundation';
import { visibleSettingsSections } from '#renderer/settings';
import type { SessionSearchHit } from '#shared/host';
import { session } from '#test/page-store';
import { readableSnippet, type SearchSources, searchItems } from './search-items.ts';

const search = (sources: Partial<SearchSources>) =>
  searchItems({
    query: '',
    sessions: [],
    sessionMeta: {},
    found: { hits: [], loading: false, nextOffset: null },
    projects: [],
    commands: [],
    settings: [],
    projectNameOf: () => undefined,
    t: translator.t,
    ...sources,
  }).map(({ key }) => key);

const row = (id: string, more: object = {}) => ({
  ...session(id),
  pinned: false,
  archived: false,
  ...more,
});

it('lists the latest sessions that have a name while nothing is searched for', () => {
  const sessions = [
    row('b'),
    row('a'),
    row('new', { title: 'New task' }),
    row('old', { archived: true }),
    row('late', { updatedAt: '2026-05-01T00:00:00.000Z' }),
  ];
  // The `new` here is the fixed first row: the session with that id is dropped for its default
  // title, and `old` for being archived.
  expect(search({ sessions })).toEqual(['new', 'late', 'a', 'b']);
});

it('lists the messages that were found below their session, and what else has the word', () => {
  const match = { messageId: 'm', role: 'user', createdAt: '', snippet: 'a tide' };
  const hits: SessionSearchHit[] = [{ session: session('s'), matches: [match] }];
  const projects = ['tides', 'notes'].map((name) => ({
    key: `/${name}`,
    path: `/${name}`,
    name,
    pinned: false,
    openedAt: 1,
  }));
  const found = { hits, loading: false, nextOffset: 30 };
  // The offset of 30 brings the `more` row, which stands before the projects. The double slash is
  // the prefix `project/` followed by the key `/tides`.
  expect(search({ query: 'Tide', found, projects })).toEqual([
    'new',
    's',
    's/m',
    'more',
    'project//tides',
  ]);
});

it('finds its own commands by the names that it shows, and those of others by what they say', () => {
  const source = 'plugin' as const;
  const commands = [{ id: 'planner', title: 'Plan a week', keywords: [], category: '', source }];
  // The built-in command is not among `commands` and is found by its translated title alone;
  // `planner` is listed without being matched again.
  expect(search({ query: 'plan', commands })).toEqual(['new', 'builtin.mode.plan', 'planner']);
});

it('shows the setting whose help was found, once', () => {
  const settings = visibleSettingsSections(false);
  const found = (query: string) => search({ query, settings });
  expect(found('ambient tint')).toEqual(['new', 'setting/general/settings.palette']);
  expect(found('keep computer awake')).toEqual([
    'new',
    'setting/general/settings.keepAwakeWhileRunning',
  ]);
});

it.each([
  [{ loading: true }, 'loading'],
  [{ error: 'no' }, 'failed'],
  [{}, 'empty'],
])('says how it stands with %j', (state, key) => {
  const found = { hits: [], loading: false, nextOffset: null, ...state };
  expect(search({ query: 'tide', found })).toEqual(['new', key]);
});

// Signs between blanks touch no word and are kept, and a single `*` is only removed as a list
// marker at the start of a line.
it.each([
  ['**bold** and `code`', 'bold', 'bold and code'],
  ['- [the docs](https://x.org) say', 'docs', 'the docs say'],
  ['a ** b', '**', 'a ** b'],
  ['2 * 3 * 4', '3', '2 * 3 * 4'],
])('makes of %j, searched for %j, the words %j', (snippet, query, text) => {
  expect(readableSnippet(snippet, query)).toBe(text);
});

it('begins a long snippet near to what was found', () => {
  const text = readableSnippet(`${'many words '.repeat(20)}and a tide`, 'tide');
  // The word begins at 226, so a space is looked for from 186 on. There is one right there, which
  // leaves 43 characters behind the ellipsis.
  expect(text).toMatch(/^…many words .*and a tide$/);
  expect(text.length).toBeLessThan(60);
});
