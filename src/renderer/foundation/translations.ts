import type { LocaleId } from '#shared/locales';
import { type TranslatedLocale, type Translation, translationsFor } from '#shared/texts';

/** Each language is a file of its own, which is fetched when somebody chooses it. */
const FILES: Record<TranslatedLocale, () => Promise<{ default: Translation }>> = {
  'zh-CN': () => import('../../../resources/texts/zh-CN.json'),
  'zh-TW': () => import('../../../resources/texts/zh-TW.json'),
  de: () => import('../../../resources/texts/de.json'),
  es: () => import('../../../resources/texts/es.json'),
  tr: () => import('../../../resources/texts/tr.json'),
  fr: () => import('../../../resources/texts/fr.json'),
  ko: () => import('../../../resources/texts/ko.json'),
  'pt-BR': () => import('../../../resources/texts/pt-BR.json'),
};

/** The texts of a language besides the built-in English, the best first. */
export async function loadTranslations(locale: LocaleId): Promise<Translation[]> {
  const files = await Promise.all(translationsFor(locale).map((id) => FILES[id]()));
  return files.map((file) => file.default);
}
