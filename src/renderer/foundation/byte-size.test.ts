/*
 * Checks that `formatBytes` picks units in steps of 1024 and follows each language in separators
 * and unit letters.
 */
import { expect, it } from 'vitest';
import { formatBytes } from './byte-size.ts';

it.each([
  [0, 'en', '0 B'],
  [1024, 'en', '1.0 KB'],
  [5632, 'de', '5,5 KB'],
  [5632, 'fr', '5,5 Ko'],
  [3 * 1024 ** 2, 'en', '3.0 MB'],
  [2.5 * 1024 ** 3, 'pt-BR', '2,5 GB'],
] as const)('writes %i bytes in %s as %s', (bytes, language, text) => {
  expect(formatBytes(bytes, language)).toBe(text);
});
