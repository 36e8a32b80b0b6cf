/*
 * Checks the sidebar's helpers together: preferences, projects, recent projects, session groups
 * and sizes. Tests that need storage work on a map standing in for `localStorage`, so they can
 * plant raw JSON and then read it back through the real loaders. The rest pass plain values and
 * compare results. Many expectations depend on path spelling: slashes, backslashes, trailing
 * separators and outer spaces must not make two projects out of one.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { SessionSort } from '#shared/sessions';
import { loadSidebarPreferences, saveSidebarPreferences } from './preferences.ts';
import { filterProjects, projectOptions, sidebarProjects, sortProjects } from './projects.ts';
import {
  loadRecentProjects,
  recentProjectColor,
  recordRecentProject,
  removeRecentProject,
  renameRecentProject,
  setRecentProjectPinned,
} from './recent-projects.ts';
import { groupSessionsByRecency } from './sessions.ts';
import {
  clampSidebarSessionsHeight,
  clampSidebarWidth,
  loadSidebarSessionsHeight,
  maxSidebarSessionsHeight,
  saveSidebarSessionsHeight,
} from './sizes.ts';

let stored: Map<string, string>;

// A new map for each test keeps one test's entries from reaching the next. `getItem` answers null
// for a missing key, as the real storage does.
beforeEach(() => {
  stored = new Map();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Writes past the savers, so that a test can plant values which they would never produce.
 */
const keep = (name: string, value: unknown) =>
  stored.set(`wexa.desktop.${name}`, JSON.stringify(value));

describe('the preferences of the sidebar', () => {
  const fresh = {
    sessionMeta: {},
    projectMeta: {},
    projectSort: 'recent',
    sessionView: { sort: 'recent', archived: false },
    openProjectPaths: [],
  };

  it('start from what older versions had pinned, until they are saved themselves', () => {
    expect(loadSidebarPreferences()).toEqual(fresh);
    // The empty string, the number and the null must be dropped, and the Windows path must come
    // out as the key `C:/work`.
    keep('pinnedSessions', ['a', '', 3, 'b']);
    keep('pinnedProjects', ['C:\\work\\', null]);
    const loaded = loadSidebarPreferences();
    expect(loaded).toEqual({
      ...fresh,
      sessionMeta: { a: { pinned: true }, b: { pinned: true } },
      projectMeta: { 'C:/work': { pinned: true } },
    });
    // Once preferences are saved they win: the emptied marks must not be filled again from the old
    // list of pins.
    saveSidebarPreferences({ ...loaded, sessionMeta: {} });
    expect(loadSidebarPreferences().sessionMeta).toEqual({});
  });

  // Each row gives what is stored and how the result differs from `fresh`. The emoji name counts
  // 80 characters but 160 UTF-16 units, and is kept, so the limit of 80 is not one of `length`.
  // Outer spaces are trimmed before counting. The older field `showArchived` is still read as
  // `archived`.
  it.each([
    [
      'marks that say nothing',
      {
        sessionMeta: { a: { order: -1 }, b: { order: 1.5, pinned: 'yes' }, c: { order: 0 }, d: 3 },
      },
      { sessionMeta: { c: { order: 0 } } },
    ],
    [
      'two marks of one project, but the later',
      {
        projectMeta: { '/a/': { collapsed: true }, '/a': { pinned: true }, ' ': { pinned: true } },
      },
      { projectMeta: { '/a': { pinned: true } } },
    ],
    [
      'names that are too long',
      { projectMeta: { '/a': { name: ` ${'😀'.repeat(80)} ` }, '/b': { name: 'x'.repeat(81) } } },
      { projectMeta: { '/a': { name: '😀'.repeat(80) } } },
    ],
    [
      'projects that are listed twice',
      { openProjectPaths: [' /a ', '/a/', 7, '', '/b'] },
      { openProjectPaths: ['/a', '/b'] },
    ],
    [
      'sorts that are unknown',
      { projectSort: 'colour', sessionView: { sort: 'manual', showArchived: true } },
      { sessionView: { sort: 'manual', archived: true } },
    ],
    ['what is no record', { sessionMeta: [1], projectMeta: null, sessionView: 'x' }, {}],
  ])('are read without %s', (_, value, expected) => {
    keep('sidebarPreferences', value);
    expect(loadSidebarPreferences()).toEqual({ ...fresh, ...expected });
  });

  it('do without a storage that refuses', () => {
    const refuse = () => {
      throw new Error('Access is denied');
    };
    // Both reading and writing throw here, so the save must swallow the error as well as the load.
    vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse });
    saveSidebarPreferences(loadSidebarPreferences());
    expect(loadSidebarPreferences()).toEqual(fresh);
  });
});

describe('projects', () => {
  // `/b` has no `createdAt` and comes last both by `created` and by `oldest`. By name, the accent
  // and the case do not count: "Élan" goes before "eland" because it is the shorter of two
  // otherwise equal beginnings.
  const projects = [
    { path: '/c', name: 'Élan', createdAt: 3, openedAt: 1 },
    { path: '/b', name: 'eland', openedAt: 3 },
    { path: '/a', name: 'Zebra', createdAt: 1, openedAt: 2 },
  ];
  // `/a` has no place of its own, so the manual order puts it after those that have one.
  const meta = { '/b': { order: 0 }, '/c': { order: 1 } };

  it.each<[SessionSort, string]>([
    ['recent', '/b /a /c'],
    ['name', '/c /b /a'],
    ['created', '/c /a /b'],
    ['oldest', '/a /c /b'],
    ['manual', '/b /c /a'],
  ])('sort by %s, pinned ones first', (sort, order) => {
    const paths = (projectMeta: Parameters<typeof sortProjects>[1]) =>
      sortProjects(projects, projectMeta, sort).map(({ path }) => path);
    expect(paths(meta).join(' ')).toBe(order);
    // The pin must beat every sort, including the manual one, where `/a` would otherwise be last.
    expect(paths({ ...meta, '/a': { pinned: true } })[0]).toBe('/a');
  });

  it('stand in the sidebar once each, the active one as the latest', () => {
    // The workspace is `/work/a/` spelled with backslashes, so it adds no third row. The archived
    // project is left out. The user's name "Mine" beats the project's own "Bee". `/work/b`, second
    // in the list, gets 2 as `openedAt`, and the active project gets 4, above all three listed
    // paths.
    const listed = sidebarProjects({
      openProjectPaths: ['/work/a/', '/work/b', '/work/old'],
      openProjects: [{ path: '/work/b', name: 'Bee' }],
      workspace: { path: '\\work\\a', name: 'Ay' },
      projectMeta: { '/work/old': { archived: true }, '/work/b': { name: 'Mine' } },
      projectSort: 'recent',
    });
    expect(listed).toEqual([
      { key: '/work/a', path: '/work/a/', name: 'Ay', pinned: false, openedAt: 4 },
      { key: '/work/b', path: '/work/b', name: 'Mine', pinned: false, openedAt: 2 },
    ]);
    // The query is trimmed and matched without regard to case; a blank one filters nothing.
    expect(filterProjects(listed, ' MIN').map(({ key }) => key)).toEqual(['/work/b']);
    expect(filterProjects(listed, ' ')).toEqual(listed);
  });
});

describe('recent projects', () => {
  it('keep the last 24, with what was chosen for them', () => {
    // The times run from 0 to 24, so the 25th project pushes out `/0`, the oldest.
    for (let index = 0; index < 25; index += 1) {
      recordRecentProject({ path: `/${index}`, name: `p${index}` }, index);
    }
    expect(loadRecentProjects()).toHaveLength(24);
    expect(loadRecentProjects()[0]).toMatchObject({ path: '/24' });
    // The next calls spell their folders differently on purpose. Removing `\24` takes out `/24`,
    // which leaves `/23` as the latest unpinned one. Recording `/3` again replaces the name
    // "Three" but must keep the pin.
    setRecentProjectPinned('/3', true);
    renameRecentProject('/3/', 'Three');
    removeRecentProject('\\24');
    recordRecentProject({ path: '/3', name: 'three', branch: 'main' }, 99);
    expect(loadRecentProjects().slice(0, 2)).toMatchObject([
      { path: '/3', name: 'three', branch: 'main', pinned: true },
      { path: '/23' },
    ]);
  });

  it('are empty where the stored list is none, and have a colour by their path', () => {
    // An object instead of an array counts as no list at all, even though it has a path.
    keep('recentProjects', { path: 'x' });
    expect(loadRecentProjects()).toEqual([]);
    // The hash goes 97, then 97 * 31 + 98 = 3105, then 3105 * 31 + 99 = 96354, which 6 divides
    // evenly: the first colour.
    expect(recentProjectColor('abc')).toBe('#6b6b6b');
  });
});

describe('sessions', () => {
  it('are grouped by the days since their last change', () => {
    // Noon on 15 June in local time, as months count from 0. Groups begin at local midnight, so
    // the dates are built in local time too.
    const now = new Date(2026, 5, 15, 12).getTime();
    const midnight = new Date(2026, 5, 15).getTime();
    const session = (id: string, daysBefore: number) => ({
      id,
      updatedAt: new Date(midnight - daysBefore * 86_400_000).toISOString(),
    });
    // Six and 13 days before midnight lie exactly on the start of a group and must still belong to
    // it, while 14 falls through to the last. Groups without members, here `yesterday`, are left
    // out.
    const sessions: { id: string; updatedAt?: string }[] = [
      session('now', -0.5),
      session('old', 14),
      session('last week', 6),
      session('two weeks', 13),
      { id: 'unknown' },
    ];
    const groups = groupSessionsByRecency(sessions, now).map(
      ({ group, sessions: members }) => `${group}: ${members.map(({ id }) => id).join(', ')}`,
    );
    expect(groups).toEqual([
      'today: now',
      'thisWeek: last week',
      'older14d: two weeks, unknown',
      'archived: old',
    ]);
  });
});

describe('sizes', () => {
  // These calls run while the table is built, before any `beforeEach`, which works because none of
  // them touches storage. The second shows that the minimum wins over a smaller maximum. For the
  // heights, 500 - 100 - 40 - 120 leaves 240, while 200 leaves -60, which is raised to 58.
  it.each([
    [clampSidebarWidth(1000, 300), 300],
    [clampSidebarWidth(100, 100), 240],
    [clampSidebarWidth('wide'), 275],
    [clampSidebarSessionsHeight(Number.NaN), 146],
    [
      maxSidebarSessionsHeight({
        containerHeight: 500,
        reservedHeight: 100,
        sessionsChromeHeight: 40,
      }),
      240,
    ],
    [
      maxSidebarSessionsHeight({
        containerHeight: 200,
        reservedHeight: 100,
        sessionsChromeHeight: 40,
      }),
      58,
    ],
    [
      maxSidebarSessionsHeight({
        containerHeight: Number.NaN,
        reservedHeight: 0,
        sessionsChromeHeight: 0,
      }),
      720,
    ],
  ])('stay within their limits (%d)', (size, expected) => {
    expect(size).toBe(expected);
  });

  it('of the list of sessions can be left to its content again', () => {
    saveSidebarSessionsHeight(10);
    expect(loadSidebarSessionsHeight()).toBe(58);
    // Undefined clears the stored height, and loading must then answer undefined, not the default
    // of 146.
    saveSidebarSessionsHeight(undefined);
    expect(loadSidebarSessionsHeight()).toBeUndefined();
  });
});

it('lists each project once, the open one first', () => {
  // The first entry is the open project in other letter case and with outer spaces. The open path
  // wins along with its folder name, so "Ferries" disappears; the entry without a path is dropped.
  const listed = [
    { path: ' /home/ada/Harbor-Times ', name: 'Ferries' },
    { path: '/home/ada/notes', name: 'Notes' },
    { path: '', name: 'Nowhere' },
  ];
  expect(projectOptions(['/home/ada/harbor-times'], listed)).toEqual([
    { path: '/home/ada/harbor-times', name: 'harbor-times' },
    { path: '/home/ada/notes', name: 'Notes' },
  ]);
  expect(projectOptions([undefined], [])).toEqual([]);
});
