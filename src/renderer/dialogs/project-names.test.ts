/*
 * Checks how project folders are named, merged and cut to length, and how a known failure is put
 * into words.
 */
import { expect, it } from 'vitest';
import {
  defaultProjectName,
  mapProjectGroupError,
  pathBaseName,
  shortFolderLabel,
  withFolders,
} from './project-names.ts';

// Covers a slash at the end, Windows separators, and paths without a parent folder, where the
// whole path is the place.
it.each([
  ['/home/ada/notes/', 'notes', '…/ada'],
  ['C:\\work\\notes', 'notes', '…/work'],
  ['/notes', 'notes', '/notes'],
  ['/', '/', '/'],
])('calls %j %j, in %j', (path, name, place) => {
  expect([pathBaseName(path), shortFolderLabel(path)]).toEqual([name, place]);
});

it('lists a folder once, however it is written', () => {
  expect(withFolders(['/a/b'], ['/a/b/', '/c', '/c/'])).toEqual(['/a/b', '/c']);
});

it('cuts a name between characters', () => {
  // The emoji takes two code units and the cut falls between them. The half that is left is
  // dropped too, leaving 79 letters.
  expect(defaultProjectName('local', [`/src/${'a'.repeat(79)}😀`])).toBe('a'.repeat(79));
});

it('explains why a folder cannot be added', () => {
  const cause = new Error('folder already belongs to a project group: /a');
  expect(mapProjectGroupError(cause)).toMatchObject({
    message: expect.stringContaining('another project'),
    cause,
  });
  // Other errors come back as the same object, hence toBe.
  const other = new Error('full');
  expect(mapProjectGroupError(other)).toBe(other);
});
