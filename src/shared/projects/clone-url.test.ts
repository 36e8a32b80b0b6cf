import { expect, it } from 'vitest';
import { parseGitCloneUrl, repoNameFromPath } from './index.ts';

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

it.each([
  ['https://example.org/ada/notes.git', 'notes'],
  [' ssh://ada@example.org:22/notes/ ', 'notes'],
  ['git@example.org:ada/notes.git', 'notes'],
  ['http://example.org/notes', undefined],
  ['https://ada:secret@example.org/notes', undefined],
  ['https://169.254.169.254/notes', undefined],
  ['file:///srv/notes', undefined],
  ['https://example.org/a b', undefined],
  [`https://example.org/${'a'.repeat(2048)}`, undefined],
  ['--upload-pack=x', undefined],
  ['', undefined],
])('takes %j for the repository %s', (text, name) => {
  expect(parseGitCloneUrl(text)).toEqual(name && { url: text.trim(), name });
});

it('takes an address without encryption where that is allowed', () => {
  expect(parseGitCloneUrl('http://example.org/notes', { allowInsecureHttp: true })?.name).toBe(
    'notes',
  );
});
