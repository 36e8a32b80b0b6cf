/*
 * Checks that `locatedMessage` cuts the folder off a stack frame and appends file and line, even
 * where folder and stack use different slashes.
 */
import { expect, it } from 'vitest';
import { locatedMessage } from '#shared/errors';

it.each([
  ['/plugins/notes/', '/plugins/notes/main.js'],
  ['C:\\plugins\\notes\\', 'C:/plugins/notes/main.js'],
])('names the line of a mistake below %s', (folder, file) => {
  const error = new Error('text is not defined');
  error.stack = `ReferenceError: ${error.message}\n    at onLoad (${file}:12:5)`;
  expect(locatedMessage(error, folder)).toBe('text is not defined (main.js:12)');
});
