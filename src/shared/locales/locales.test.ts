/*
 * Checks which interface language a locale tag leads to, and the order of the language list.
 */
import { expect, it } from 'vitest';
import { listSupportedLocales, resolveLocale } from './index.ts';

// "zh-two" is no "zh-tw", as the region must end there, and "fra" is compared whole with "fr".
it.each([
  [undefined, 'en'],
  ['  ', 'en'],
  ['en-GB', 'en'],
  ['zh', 'zh-CN'],
  ['zh_SG', 'zh-CN'],
  ['zh-Hans-CN', 'zh-CN'],
  ['zh_TW', 'zh-TW'],
  ['zh-Hant-HK', 'zh-TW'],
  ['zh-two', 'zh-CN'],
  ['pt_PT', 'pt-BR'],
  ['DE-at', 'de'],
  ['fra', 'en'],
  ['ja-JP', 'en'],
])('%s is shown in %s', (tag, locale) => {
  expect(resolveLocale(tag)).toBe(locale);
});

it('lists English first and the others by name', () => {
  const ids = listSupportedLocales().map(({ id }) => id);
  expect(ids).toEqual(['en', 'zh-CN', 'zh-TW', 'fr', 'de', 'ko', 'pt-BR', 'es', 'tr']);
});
