/*
 * Gives programs the texts of a locale from translations that are imported with the code, so that
 * no caller has to wait for a file.
 */
import type { LocaleId } from '#shared/locales';
import {
  createTexts,
  type Texts,
  type TextValues,
  type TranslatedLocale,
  type Translation,
  translationsFor,
} from '#shared/texts';
import de from '../../../resources/texts/de.json';
import es from '../../../resources/texts/es.json';
import fr from '../../../resources/texts/fr.json';
import ko from '../../../resources/texts/ko.json';
import ptBR from '../../../resources/texts/pt-BR.json';
import tr from '../../../resources/texts/tr.json';
import zhCN from '../../../resources/texts/zh-CN.json';
import zhTW from '../../../resources/texts/zh-TW.json';

/**
 * The record's type demands an entry for every `TranslatedLocale`, so a new locale fails the type
 * check until it is imported and listed here.
 */
const TRANSLATIONS: Record<TranslatedLocale, Translation> = {
  'zh-CN': zhCN,
  'zh-TW': zhTW,
  de,
  es,
  tr,
  fr,
  ko,
  'pt-BR': ptBR,
};

/** For programs, which have all languages at hand at once. A page fetches the one it shows. */
export function textsIn(locale: LocaleId, always?: TextValues): Texts {
  const translations = translationsFor(locale).map((id) => TRANSLATIONS[id]);
  return createTexts(locale, translations, always);
}
