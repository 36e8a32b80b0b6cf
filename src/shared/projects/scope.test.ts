/*
 * Pins down how folder paths are normalised and compared, and how stored scopes are read, judged
 * and edited. Most cases are tables whose rows hold the input and then the expected result. The
 * functions build on one another, so a change to the path rules can also break the scope tables
 * further down.
 */
import { expect, it } from 'vitest';
import {
  addProjectToScope,
  GLOBAL_SCOPE,
  isActiveInProject,
  normalizeProjectPath,
  projectPathMatches,
  removeProjectFromScope,
  resolveScope,
  scopeState,
} from './index.ts';

// Trailing slashes go, except where only a root such as "/" or "C:/" would be left. Letter case,
// inner double slashes and a final "." stay as they are.
it.each([
  ['  ', ''],
  [undefined, ''],
  ['/a/b//', '/a/b'],
  ['C:\\work\\', 'C:/work'],
  ['/', '/'],
  ['//', '/'],
  ['C:/', 'C:/'],
  ['C:\\', 'C:/'],
  ['C:', 'C:'],
  [' /A//b/. ', '/A//b/.'],
])('the folder %j is written as %j', (path, normal) => {
  expect(normalizeProjectPath(path)).toBe(normal);
});

// "/a" does not cover "/ab" because a match must end at a folder boundary. An empty entry covers
// nothing, whereas "/" covers "/x".
it.each([
  ['/a', '/A/b', true],
  ['/a', '/a/', true],
  ['/a', '/ab', false],
  ['/a/b', '/a', false],
  ['/', '/x', true],
  ['C:\\Proj\\', 'c:/proj/sub', true],
  ['C:/', 'c:/proj', true],
  ['', '/x', false],
])('%s covers %s: %s', (entry, project, covers) => {
  expect(projectPathMatches(entry, project)).toBe(covers);
});

// Of two spellings of one folder the first is kept. An unknown mode such as "local" discards the
// list too.
it.each([
  [
    { mode: 'projects', projects: [' /a/ ', '/A', 5, ''] },
    { mode: 'projects', projects: ['/a'] },
  ],
  [
    { mode: 'global', projects: ['/Work/A', '/work/a/'] },
    { mode: 'global', projects: ['/Work/A'] },
  ],
  [{ mode: 'local', projects: ['/a'] }, GLOBAL_SCOPE],
  ['global', GLOBAL_SCOPE],
  [{ mode: 'projects' }, { mode: 'projects', projects: [] }],
])('the scope %j reads as %j', (stored, scope) => {
  expect(resolveScope(stored)).toEqual(scope);
});

// Only `true` itself enables an item. With an empty list the state is still "projects", yet the
// item is active nowhere.
it.each([
  [{ enabled: true }, 'global', true],
  [{ enabled: 1 }, 'off', false],
  [{ enabled: false, scope: GLOBAL_SCOPE }, 'off', false],
  [{ enabled: true, scope: { mode: 'projects', projects: [] } }, 'projects', false],
  [{ enabled: true, scope: { mode: 'projects', projects: ['/work'] } }, 'projects', true],
])('%j is %s and active in a project: %s', (item, state, active) => {
  expect(scopeState(item)).toBe(state);
  expect(isActiveInProject(item, '/work/api')).toBe(active);
});

it('adds a project once, and takes it out without a change of mode', () => {
  const scope = addProjectToScope(GLOBAL_SCOPE, '/work/api');
  expect(scope).toEqual({ mode: 'projects', projects: ['/work/api'] });
  expect(addProjectToScope(scope, '/WORK/API/')).toEqual(scope);
  expect(addProjectToScope(scope, ' ')).toEqual(scope);
  // Starting from the mode "global" shows that removal keeps the mode, even as the list becomes
  // empty.
  expect(removeProjectFromScope({ ...scope, mode: 'global' }, '/Work/api')).toEqual(GLOBAL_SCOPE);
  expect(removeProjectFromScope(scope, '')).toEqual(scope);
});
