import { findSupportedLocale, type LocaleId } from '#shared/locales';
import {
  createTexts,
  type TextKey,
  type TextPiece,
  type Translation as Texts,
  type TextValues,
} from '#shared/texts';

/** The texts of the page in one language. */
export interface Translation {
  readonly language: LocaleId;
  /** The text of a key, with its values filled in as they are; the key itself when it has none. */
  t(key: TextKey, values?: TextValues): string;
  /**
   * The text of a key that is put together from a value, such as an error code; nothing when there
   * is none.
   */
  find(key: string, values?: TextValues): string | undefined;
  /** A text whose values or marked parts are drawn as elements of their own. */
  pieces(key: TextKey, values?: TextValues): TextPiece[];
}

/**
 * The one translator of a page, in English to begin with. Code outside components asks it directly,
 * at the time it speaks.
 */
export interface Translator extends Translation {
  /**
   * Fetches the texts of a language and then switches all that is on screen. An unknown language,
   * or one whose texts cannot be had, changes nothing. The latest call counts.
   */
  changeLanguage(language: string): Promise<void>;
  /** The texts of this moment: another object after every change of the language. */
  current(): Translation;
  subscribe(listener: () => void): () => void;
}

export interface TranslatorOptions {
  /** The texts of a language besides the built-in English, the best first. */
  loadTranslations(locale: LocaleId): Promise<Texts[]>;
  /** Values that any text may use. */
  always: TextValues;
}

export function createTranslator({ loadTranslations, always }: TranslatorOptions): Translator {
  const translationIn = (language: LocaleId, translations: Texts[]): Translation => {
    const { text, find, pieces } = createTexts(language, translations, always);
    return { language, t: text, find, pieces };
  };

  const listeners = new Set<() => void>();
  let translation = translationIn('en', []);
  let wanted = translation.language;

  return {
    get language() {
      return translation.language;
    },
    t: (key, values) => translation.t(key, values),
    find: (key, values) => translation.find(key, values),
    pieces: (key, values) => translation.pieces(key, values),
    async changeLanguage(language) {
      const id = findSupportedLocale(language)?.id;
      if (!id || id === wanted) return;
      wanted = id;
      try {
        const translations = await loadTranslations(id);
        if (wanted !== id) return;
        translation = translationIn(id, translations);
      } catch (error) {
        console.warn('The texts of a language could not be read', id, error);
        if (wanted === id) wanted = translation.language;
        return;
      }
      for (const listener of [...listeners]) listener();
    },
    current: () => translation,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
