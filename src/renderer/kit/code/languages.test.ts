/*
 * Checks both language lookups by tables of input and result: letter case doesn't matter, either
 * slash divides a path, and "constructor" must not find a member that plain objects inherit.
 */
import { expect, it } from 'vitest';
import { languageForPath, resolveHighlightLanguage } from './languages.ts';

it.each([
  [' TS ', 'typescript'],
  ['C++', 'cpp'],
  ['plaintext', undefined],
  ['constructor', undefined],
  ['', undefined],
])('a fence that says %j is in %s', (name, language) => {
  expect(resolveHighlightLanguage(name)).toBe(language);
});

it.each([
  ['src/main.TS', 'typescript'],
  ['include\\atlas.h', 'c'],
  ['deploy/Dockerfile.prod', 'docker'],
  ['Makefile', 'make'],
  ['bin/go', ''],
  ['src/constructor', ''],
  ['notes.d/README', ''],
])('%s is written in %j', (path, language) => {
  expect(languageForPath(path)).toBe(language);
});
