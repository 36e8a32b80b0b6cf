/*
 * Checks how the open project and the listed ones become one list of options, and how a query is
 * matched against several texts.
 */
import { expect, it } from 'vitest';
import { mentions } from '#shared/catalogues';
import { projectOptionsOf } from './levels.ts';

it('lists each project once, the open one first', () => {
  // The first record is the open folder in other case and padding, so it merges into that one; the
  // record without a path is dropped.
  const listed = [
    { path: ' /home/ada/Harbor-Times ', name: 'Ferries' },
    { path: '/home/ada/notes', name: 'Notes' },
    { path: '', name: 'Nowhere' },
  ];
  expect(projectOptionsOf('/home/ada/harbor-times', listed)).toEqual([
    { path: '/home/ada/harbor-times', name: 'harbor-times' },
    { path: '/home/ada/notes', name: 'Notes' },
  ]);
  expect(projectOptionsOf(undefined, [])).toEqual([]);
});

// A blank query finds everything; " OF-QUAY " matches inside "of quays" despite case, padding and
// hyphen.
it.each([
  ['', true],
  ['  ', true],
  [' OF-QUAY ', true],
  ['pier', false],
])('finds "%s": %s', (query, isFound) => {
  expect(mentions([undefined, 'Names of quays'], query)).toBe(isFound);
});
