/*
 * Checks how projects from several sources are merged, searched, deleted and grouped. One index is
 * built up front and shared by the tests, except the one on home paths, so a change to the sample
 * data can shift several expectations. The samples name the same folders with different slashes
 * and endings on purpose.
 */
import { expect, it } from 'vitest';
import type { SessionRow } from '#renderer/store';
import type { ProjectGroup } from '#shared/host';
import {
  buildProjectIndex,
  deletedWith,
  filterProjectIndex,
  groupProjects,
  shortenHomePath,
} from './project-index.ts';

/**
 * Fills in four fields and casts, so code under test that reads another field gets undefined.
 */
const session = (id: string, projectPath: string | null, updatedAt = '2026-01-01T00:00:00Z') =>
  ({ id, title: `Task ${id}`, projectPath, updatedAt }) as SessionRow;

const group: ProjectGroup = {
  id: 'g',
  name: 'Field notes',
  primaryPath: '/home/u/notes',
  roots: [
    { path: '/home/u/notes', name: 'notes', position: 0 },
    { path: '/data/birds', name: 'birds', position: 1 },
  ],
  lastOpenedAt: 5,
  pinned: false,
};

/**
 * The recent `/data/birds/` belongs to the second folder of the group, the two spellings of `quay`
 * are one project, and session `d` has no folder and so no project. The date at the end stands for
 * the current time.
 */
const index = buildProjectIndex(
  {
    groups: [group],
    recents: [
      { path: '/data/birds/', name: 'birds', openedAt: 9, color: '' },
      { path: 'C:\\work\\quay', name: 'quay', openedAt: 7, color: '' },
      { path: 'C:/work/quay/', name: 'other name', openedAt: 3, color: '' },
    ],
    sessions: [
      session('a', '/data/birds'),
      session('b', '/home/u/notes/', '2026-02-01T00:00:00Z'),
      session('c', '/old/timetable'),
      session('d', null),
    ],
    workspace: { path: '/home/u/active', name: 'active', branch: 'main' },
    projectMeta: {
      '/old/timetable': { archived: true, pinned: true },
      'C:/work/quay': { pinned: true, name: 'Quay signs' },
    },
  },
  Date.parse('2026-03-01'),
);

it('knows each project once, wherever it is known from', () => {
  // Pinned projects lead, then the latest. `Quay signs` takes its name from the metadata and 7 as
  // the later of 7 and 3; `Field notes` takes the date of session `b`, which is later than 5 and
  // 9.
  expect(index.map(({ name, openedAt }) => [name, openedAt])).toEqual([
    ['timetable', Date.parse('2026-01-01')],
    ['Quay signs', 7],
    ['active', Date.parse('2026-03-01')],
    ['Field notes', Date.parse('2026-02-01')],
  ]);
  expect(index.at(-1)).toMatchObject({ groupId: 'g', path: '/home/u/notes' });
  // The sessions of both folders are joined, newest first.
  expect(index.at(-1)?.sessions.map(({ id }) => id)).toEqual(['b', 'a']);
});

it('finds projects by their sessions, and shows those alone', () => {
  const search = (query: string) =>
    filterProjectIndex(index, query).map(({ name, found }) => [name, found?.length]);
  expect(search('TASK A')).toEqual([['Field notes', 1]]);
  // A hit on the project's own name leaves `found` undefined, and blanks around the words don't
  // matter.
  expect(search(' field ')).toEqual([['Field notes', undefined]]);
  expect(search('main')).toEqual([['active', undefined]]);
  expect(search('')).toHaveLength(4);
  // A project found by one of its sessions still has all of them.
  expect(filterProjectIndex(index, 'task a')[0]?.sessions).toHaveLength(2);
});

it('deletes a project without the sessions of its other folders', () => {
  // In the order of the index. `Field notes` gives up `b` but not `a`, which lies in its second
  // folder.
  expect(index.map((entry) => deletedWith(entry).map(({ id }) => id))).toEqual([
    ['c'],
    [],
    [],
    ['b'],
  ]);
});

it('puts archived projects last, also when they are pinned', () => {
  // `timetable` is both pinned and archived, and being archived wins.
  const sections = groupProjects(index, 'name', 'en');
  expect(sections.map(({ id, rows }) => [id, rows.map(({ name }) => name)])).toEqual([
    ['pinned', ['Quay signs']],
    ['projects', ['active', 'Field notes']],
    ['archived', ['timetable']],
  ]);
});

it.each([
  ['/home/ann/notes', '~/notes'],
  ['/Users/ann', '~'],
  ['/homes/ann', '/homes/ann'],
])('writes %s as %s', (path, short) => {
  // The path under `/homes` makes sure that a mere common beginning with `/home` is not shortened.
  expect(shortenHomePath(path)).toBe(short);
});
