import type { LocaleId } from '#shared/locales';
import de from '../../../resources/texts/de.json';
import es from '../../../resources/texts/es.json';
import fr from '../../../resources/texts/fr.json';
import ko from '../../../resources/texts/ko.json';
import ptBR from '../../../resources/texts/pt-BR.json';
import tr from '../../../resources/texts/tr.json';
import zhCN from '../../../resources/texts/zh-CN.json';
import zhTW from '../../../resources/texts/zh-TW.json';
import { createTexts, type Texts, type TextValues, type Translation } from './texts.ts';

/** Readers of Traditional Chinese get along better with Simplified Chinese than with English. */
const TRANSLATIONS: Record<LocaleId, Translation[]> = {
  en: [],
  'zh-CN': [zhCN],
  'zh-TW': [zhTW, zhCN],
  de: [de],
  es: [es],
  tr: [tr],
  fr: [fr],
  ko: [ko],
  'pt-BR': [ptBR],
};

export function textsIn(locale: LocaleId, always?: TextValues): Texts {
  return createTexts(locale, TRANSLATIONS[locale], always);
}
