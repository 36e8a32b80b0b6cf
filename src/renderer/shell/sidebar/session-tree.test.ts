/*
 * Checks the sidebar's tree of sessions as plain data, without drawing anything. Each test starts
 * from the same small state, changes a few fields, builds the tree and compares names and ids in
 * order. Those about keeping build a second tree from changed sessions and hold it against the
 * first, by order or by object identity.
 */
import { expect, it, vi } from 'vitest';
import type { SessionRow } from '#renderer/store';
import { session } from '#test/page-store';
import {
  buildSessionTree,
  keepGroups,
  keepPlaces,
  replacementFor,
  type SessionTreeState,
  selectionOrder,
} from './session-tree.ts';

const NAMES = 'abc';

/**
 * A higher day in January 2026 is a later change. `more` comes last, so it can override the flags.
 */
const row = (id: string, projectPath: string, day: number, more = {}): SessionRow => ({
  ...session(id, { projectPath, updatedAt: new Date(2026, 0, day).toISOString() }),
  pinned: false,
  archived: false,
  ...more,
});

/** The projects /a, /b and /c, of which /b was worked in last. */
function state(more: Partial<SessionTreeState> = {}): SessionTreeState {
  const paths = [...NAMES].map((name) => `/${name}`);
  // `/a/` and `/b/` end in a slash and `/a` is listed twice, yet each project must come out once
  // with its sessions. `t` has no project path, so it belongs to the temporary list.
  return {
    sessions: [row('a1', '/a', 2), row('b1', '/b/', 9), row('a2', '/a', 3), row('t', '', 1)],
    sessionMeta: {},
    sessionView: { sort: 'recent', sortBy: 'recent', archived: false, showArchived: false },
    openProjects: paths.map((path) => ({ path, name: path.slice(1) })),
    openProjectPaths: ['/a/', ...paths],
    workspace: { path: '/a', name: 'a' },
    activeProjectPath: '/a',
    projectMeta: {},
    projectCollapsed: {},
    projectSort: 'recent',
    ...more,
  };
}

/**
 * One text for each project, such as `a a2 a1`; a project without sessions is its name alone.
 * Pinned and temporary lists are left out.
 */
const outline = (given: Partial<SessionTreeState>) =>
  buildSessionTree(state(given)).groups.map(({ name, sessions }) =>
    [name, ...sessions.map(({ id }) => id)].join(' '),
  );

// By default the latest change decides: day 9 puts `b` before `a` with day 3, and `c` has no
// times, so it is last. A pinned project leads and shows its given name. By hand, the lowest order
// comes first.
it.each<[Partial<SessionTreeState>, string[]]>([
  [{}, ['b b1', 'a a2 a1', 'c']],
  [{ projectSort: 'name' }, ['a a2 a1', 'b b1', 'c']],
  [{ projectMeta: { '/c': { pinned: true, name: 'last' } } }, ['last', 'b b1', 'a a2 a1']],
  [{ projectMeta: { '/b': { archived: true } } }, ['a a2 a1', 'c']],
  [
    {
      projectSort: 'manual',
      projectMeta: { '/a': { order: 2 }, '/b': { order: 1 }, '/c': { order: 0 } },
    },
    ['c', 'b b1', 'a a2 a1'],
  ],
])('with %j, projects and their sessions come in this order', (given, expected) => {
  expect(outline(given)).toEqual(expected);
});

it('lists a project once on Windows, however its letters are written', () => {
  vi.stubGlobal('wexaDesktop', { platform: 'win32' });
  const { groups } = buildSessionTree(
    state({
      sessions: [row('s1', 'C:\\Work\\App', 1), row('s2', 'c:\\work\\app', 2)],
      openProjects: [],
      openProjectPaths: ['C:\\Work\\App', 'c:/work/app'],
      workspace: null,
    }),
  );
  // Undone before the expectation, so that a failing one does not leave the later tests on
  // Windows.
  vi.unstubAllGlobals();
  // The first spelling gives the group its name and path, and both sessions are counted in it.
  expect(groups.map(({ name, path, sessions }) => [name, path, sessions.length])).toEqual([
    ['App', 'C:/Work/App', 2],
  ]);
});

it('leaves rows where they were, unless some have come or gone', () => {
  const before = buildSessionTree(state());
  const busy = state({
    sessions: [row('a1', '/a', 20), row('b1', '/b/', 9), row('a2', '/a', 3), row('t', '', 1)],
  });
  const idsOf = ({ groups }: typeof before) =>
    groups.flatMap(({ sessions }) => sessions.map(({ id }) => id));
  expect(idsOf(buildSessionTree(busy))).toEqual(['a1', 'a2', 'b1']);
  // `a1` moved to day 20, which would lift it and its project to the top; the earlier order holds
  // instead.
  const kept = keepPlaces(buildSessionTree(busy), before);
  expect(idsOf(kept)).toEqual(['b1', 'a2', 'a1']);
  // Only the place is old: the row itself is the new object, with its new time.
  expect(kept.groups[1]?.sessions[1]).toBe(busy.sessions[0]);
  const grown = { ...busy, sessions: [row('a3', '/a', 21), ...busy.sessions] };
  // `a3` is new, so the list of `/a` takes its fresh order, while the projects are still the same
  // three and stay in place.
  expect(idsOf(keepPlaces(buildSessionTree(grown), before))).toEqual(['b1', 'a3', 'a1', 'a2']);
});

it('shows what is archived last, and only when it is asked for', () => {
  const sessionMeta = { a2: { archived: true } };
  const projectMeta = { '/b': { archived: true } };
  expect(outline({ sessionMeta, projectMeta })).toEqual(['a a1', 'c']);
  const sessionView = { ...state().sessionView, archived: true };
  // Archived ones come last even when newer: `a2` after `a1`, and `b` after the empty `c`.
  expect(outline({ sessionMeta, projectMeta, sessionView })).toEqual(['a a1 a2', 'c', 'b b1']);
});

it('selects from top to bottom, and nothing that has no row', () => {
  // The pin is set on the row and in the meta data, because the tree is given the meta data for
  // its pinned list while `selectionOrder` leaves out rows by their own flag.
  const sessions = state().sessions.map((one) => ({ ...one, pinned: one.id === 'a1' }));
  const tree = buildSessionTree(state({ sessions, sessionMeta: { a1: { pinned: true } } }));
  expect(selectionOrder(tree, () => 10)).toEqual(['a1', 't', 'b1', 'a2']);
  // `/b` shows no rows here, so `b1` cannot be selected.
  expect(selectionOrder(tree, ({ key }) => (key === '/b' ? 0 : 10))).toEqual(['a1', 't', 'a2']);
});

it('keeps the projects in which nothing has changed', () => {
  const given = state();
  const before = buildSessionTree(given);
  // Only `a1` becomes a new object, so of the groups `b`, `a` and `c` just the middle one may
  // differ.
  const sessions = given.sessions.map((one) => (one.id === 'a1' ? { ...one, title: 'New' } : one));
  const after = keepGroups(buildSessionTree({ ...given, sessions }), before);
  const isKept = after.groups.map((group, at) => group === before.groups[at]);
  expect(isKept).toEqual([true, false, true]);
});

it('finds who takes the place of a session', () => {
  const tree = buildSessionTree(state());
  const of = (id: string) =>
    tree.groups.flatMap((group) => group.sessions).find((s) => s.id === id);
  const [gone, alone] = [of('a2'), of('b1')];
  if (!gone || !alone) throw new Error('not listed');
  expect(replacementFor(tree, gone)?.id).toBe('a1');
  expect(replacementFor(tree, alone)).toBeUndefined();
  // `b1` itself is passed over, and the next session in the order of the projects is `a2`.
  expect(replacementFor(tree, alone, { fromAnyProject: true })?.id).toBe('a2');
});
