/*
 * Pins down that whole names count, not leading characters: "/a" holds "/a/..b" but not "/ab".
 */
import { expect, it } from 'vitest';
import { pathIsWithin } from './path-is-within.ts';

it.each([
  ['/a', '/a', true],
  ['/a', '/a/..b', true],
  ['/a', '/ab', false],
  ['/a/b', '/a', false],
])('the folder %s holds %s: %s', (folder, path, expected) => {
  expect(pathIsWithin(folder, path)).toBe(expected);
});
