/*
 * Checks that a folder's mention ends in one slash, inside the quotes when the absolute path has a
 * space.
 */
import { expect, it } from 'vitest';
import { isAbsolutePath } from '#shared/composer';
import { directoryToken } from './references.ts';

it.each([
  ['/work/docs/', '@/work/docs/'],
  ['C:\\My files\\', '@"C:\\My files/"'],
])('mentions the folder %s as %s', (path, token) => {
  expect(directoryToken(path)).toBe(token);
  expect(isAbsolutePath(path)).toBe(true);
  expect(isAbsolutePath('docs/a')).toBe(false);
});
