import { afterEach, expect, it, vi } from 'vitest';
import { resolveUiLanguage } from './language.ts';
import { createTranslator } from './translator.ts';

afterEach(() => vi.unstubAllGlobals());

it.each([
  { setting: 'fr', bridge: 'de', navigator: 'es', language: 'fr' },
  { setting: 'auto', bridge: 'zh_TW', navigator: 'es', language: 'zh-TW' },
  { setting: 'ZH-CN', bridge: 'pt-PT', navigator: 'es', language: 'pt-BR' },
  { setting: undefined, bridge: '', navigator: 'de-AT', language: 'de' },
  { setting: 'it', bridge: undefined, navigator: undefined, language: 'en' },
])('the setting $setting of a system in $bridge or $navigator means $language', (row) => {
  vi.stubGlobal('wexaDesktop', row.bridge === undefined ? undefined : { locale: row.bridge });
  vi.stubGlobal('navigator', { language: row.navigator });
  expect(resolveUiLanguage(row.setting)).toBe(row.language);
});

it('changes its texts at run time, and tells whoever shows them', () => {
  const translator = createTranslator('en');
  const english = translator.current();
  const shown = vi.fn();
  const stop = translator.subscribe(shown);
  translator.changeLanguage('de');
  translator.changeLanguage('de');
  translator.changeLanguage('klingon');
  expect(shown).toHaveBeenCalledTimes(1);
  expect(translator.current()).not.toBe(english);
  expect(translator.t('tray.quit')).not.toBe(english.t('tray.quit'));
  stop();
  translator.changeLanguage('en');
  expect(shown).toHaveBeenCalledTimes(1);
});
