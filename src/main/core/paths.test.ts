/*
 * Checks the two path helpers on plain strings, without touching the disk.
 */
import { resolve } from 'node:path';
import { expect, it } from 'vitest';
import { resolveDataDir } from './data-folder.ts';
import { stripWinLongPrefix } from './paths.ts';

it.each([
  ['\\\\?\\C:\\work', 'win32', 'C:\\work'],
  ['//?/C:/work', 'win32', 'C:/work'],
  ['\\\\?\\C:', 'win32', '\\\\?\\C:'],
  ['\\\\?\\UNC\\server\\share', 'win32', '\\\\?\\UNC\\server\\share'],
  ['\\\\?\\C:\\work', 'linux', '\\\\?\\C:\\work'],
])('%s on %s is %s', (path, platform, expected) => {
  // The platform is passed in, so the Windows cases run on every system.
  expect(stripWinLongPrefix(path, platform)).toBe(expected);
});

it.each([
  [{ override: undefined, development: false }, '/home/u/.wexa-desktop'],
  [{ override: '  ', development: true }, '/home/u/.wexa-desktop-dev'],
  [{ override: ' data ', development: false }, 'data'],
])('the data folder of %j', (options, expected) => {
  // The result is absolute, so the expected path is resolved too: ' data ' is trimmed and counts
  // from the working folder.
  expect(resolveDataDir({ ...options, home: '/home/u' })).toBe(resolve(expected));
});
