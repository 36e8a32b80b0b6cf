/*
 * Checks the search for words, with a missing text beside the real one.
 */
import { expect, it } from 'vitest';
import { mentions } from './index.ts';

// " OF-QUAY " is trimmed and becomes "of quay", which is found within "names of quays".
it.each([
  ['', 'Names of quays', true],
  ['  ', 'Names of quays', true],
  [' OF-QUAY ', 'Names of quays', true],
  ['pier', 'Names of quays', false],
  ['api', 'API Müşteri', true],
  ['izin', 'İzin kipi', true],
  ['IŞIK', 'ışık', true],
  ['ışık', 'Işık', true],
])('looks for "%s" in "%s": %s', (query, text, isFound) => {
  expect(mentions([undefined, text], query)).toBe(isFound);
});
