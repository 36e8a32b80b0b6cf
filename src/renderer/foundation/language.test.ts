/*
 * Tests how the page language is resolved and how a translator moves from one language to another.
 * The first cases replace globals for the system's language. The next two build a fresh translator
 * over texts held in memory, so a change in one does not reach the other, and the last reads the
 * page's own translator.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { LocaleId } from '#shared/locales';
import { translator as pageTranslator, resolveUiLanguage } from './language.ts';
import { createTranslator } from './translator.ts';

afterEach(() => vi.unstubAllGlobals());

// A known setting wins, then the bridge's locale, then the navigator's, then English. 'ZH-CN' is
// passed over for the system's 'pt-PT', which becomes 'pt-BR'.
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

/** Two languages that take their time to come, and one that never does. */
function openTranslator() {
  const files: Partial<Record<LocaleId, object[]>> = {
    en: [],
    de: [{ 'tray.quit': 'Beenden', 'updates.desc': 'Von {{websiteHost}} laden.' }],
    fr: [{ 'tray.quit': 'Quitter' }],
  };
  // A language without an entry rejects, which plays the part of a failed load.
  const loadTranslations = vi.fn(async (locale: LocaleId) => {
    const texts = files[locale];
    if (!texts) throw new Error('no such file');
    return texts;
  });
  return createTranslator({ loadTranslations, always: { websiteHost: 'get.example' } });
}

it('fetches the texts of a language when it is chosen, and shows English where it has none', async () => {
  const translator = openTranslator();
  const english = translator.current();
  const shown = vi.fn();
  const stop = translator.subscribe(shown);
  const changed = translator.changeLanguage('de');
  // Checked before the change is awaited: the old texts stay until the new ones have come.
  expect(translator.t('tray.quit')).toBe(english.t('tray.quit'));
  await changed;
  // Choosing the present language again must not notify, so the count stays at 1.
  await translator.changeLanguage('de');
  expect(shown).toHaveBeenCalledTimes(1);
  expect(translator.t('tray.quit')).toBe('Beenden');
  expect(translator.t('updates.desc')).toBe('Von get.example laden.');
  expect(translator.t('chat.stopGenerating')).toBe(english.t('chat.stopGenerating'));
  stop();
  await translator.changeLanguage('en');
  expect(shown).toHaveBeenCalledTimes(1);
});

it('keeps to the language that was chosen last, and to the old one when there is no other', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const translator = openTranslator();
  // Both changes start before either has loaded, so the earlier choice must not overwrite the
  // later one.
  await Promise.all([translator.changeLanguage('de'), translator.changeLanguage('fr')]);
  expect(translator.language).toBe('fr');
  // Neither language has texts here, yet both promises must resolve, or the awaits would fail the
  // test.
  await translator.changeLanguage('ko');
  await translator.changeLanguage('klingon');
  expect(translator.t('tray.quit')).toBe('Quitter');
});

it('names hosts in its texts, not their placeholders', () => {
  const { t } = pageTranslator;
  const texts = [
    t('updates.desc'),
    t('settings.platformOnboardingAccount'),
    t('settings.catalogSourceRemote'),
  ];
  expect(texts.join()).not.toContain('{{');
});
