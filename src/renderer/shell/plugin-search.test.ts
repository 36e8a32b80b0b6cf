/*
 * Pins down how plugins are ranked for a query and how launches are remembered. A small syllable
 * table takes the place of the romanizer, and a map made anew for each test takes that of
 * localStorage.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { PluginRecord } from '#shared/ipc';
import {
  normalizeSearchText,
  rankLaunchablePlugins,
  readLaunchHistory,
  recordPluginLaunch,
} from './plugin-search.ts';

const plugin = (id: string, name: string, more: object = {}) =>
  ({ id, name, enabled: true, status: 'ok', ui: { panel: 'a.html' }, ...more }) as PluginRecord;

const SYLLABLES: Record<string, string[]> = { 文件管理: ['wen', 'jian', 'guan', 'li'] };
const romanize = (text: string) => SYLLABLES[text] ?? [...text];
/**
 * The last three have names that match "cafe", but are disabled, in error or without a panel, so
 * no query may find them.
 */
const PLUGINS = [
  plugin('a.cafe', 'Café'),
  plugin('b.files', '文件管理'),
  plugin('c.menu', 'Menu', { description: 'What the cafe serves' }),
  plugin('cafeteria', 'Lunch'),
  plugin('d.off', 'Cafe off', { enabled: false }),
  plugin('d.broken', 'Cafe broken', { status: 'error' }),
  plugin('d.none', 'Cafe without a window', { ui: {} }),
];

it.each([
  { query: 'CAFÉ', found: ['a.cafe', 'cafeteria', 'c.menu'] },
  { query: 'wenjian', found: ['b.files'] },
  { query: 'wjgl', found: ['b.files'] },
  { query: 'jian', found: ['b.files'] },
  { query: '…', found: ['c.menu', 'a.cafe', 'cafeteria', 'b.files'] },
  { query: 'nothing', found: [] },
])('finds $found for "$query"', ({ query, found }) => {
  const ranked = rankLaunchablePlugins(PLUGINS, query, ['c.menu'], romanize);
  expect(ranked.map(({ id }) => id)).toEqual(found);
});

it('reads texts as one types them', () => {
  expect(normalizeSearchText(' Crow’s Nest №2 ')).toBe('crowsnestno2');
});

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
  // Vitest runs the returned function after each test.
  return () => vi.unstubAllGlobals();
});

it('remembers the last launches, each plugin once', () => {
  vi.useFakeTimers({ now: 1000 });
  // These are 25 different ids, then "a" again. The limit of 24 drops the first "a" when p22
  // comes; the second "a" then pushes out "b".
  for (const id of ['a', 'b', ...Array.from({ length: 23 }, (_, index) => `p${index}`), 'a']) {
    // Gives each launch a time of its own, since the history is sorted by time.
    vi.advanceTimersByTime(1);
    recordPluginLaunch(id);
  }
  vi.useRealTimers();
  const history = readLaunchHistory();
  expect(history.slice(0, 2)).toEqual(['a', 'p22']);
  expect([history.length, history.includes('b')]).toEqual([24, false]);
  localStorage.setItem('wexa.desktop.pluginLaunchHistory', '{"broken"');
  expect(readLaunchHistory()).toEqual([]);
});
