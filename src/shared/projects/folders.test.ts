import { expect, it } from 'vitest';
import { folderKey, sameFolder } from './index.ts';

it.each([
  ['C:\\Work\\App\\', 'win32', 'c:/work/app'],
  ['\\\\?\\C:\\Work', 'win32', 'c:/work'],
  ['C:\\', 'win32', 'c:/'],
  ['\\\\Server\\Share\\', 'win32', '//server/share'],
  ['C:\\Work', 'linux', 'C:/Work'],
  [' /Work/App// ', 'linux', '/Work/App'],
  ['/work/a\\b', 'linux', '/work/a\\b'],
  ['//', 'darwin', '/'],
  ['  ', 'linux', ''],
  [null, 'linux', ''],
])('the key of %j on %s is %j', (path, platform, key) => {
  expect(folderKey(path, platform)).toBe(key);
  expect(folderKey(key, platform)).toBe(key);
});

it('tells folders apart by letter case wherever the system does', () => {
  expect(sameFolder('C:\\Work', 'c:/work/', 'win32')).toBe(true);
  expect(sameFolder('/work/App', '/work/app', 'linux')).toBe(false);
});
