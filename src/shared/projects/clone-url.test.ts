import { expect, it } from 'vitest';
import { repoNameFromPath } from './index.ts';

it.each([
  ['ada/harbour-times.git', 'harbour-times'],
  ['/srv/git/notes.GIT//', 'notes'],
  ['C:\\repos\\notes', 'notes'],
  ['..', undefined],
  ['ada/-upload-pack', undefined],
  ['ada/.git', undefined],
  ['ada/a b', undefined],
])('a clone of %j goes into %j', (path, name) => {
  expect(repoNameFromPath(path)).toBe(name);
});
