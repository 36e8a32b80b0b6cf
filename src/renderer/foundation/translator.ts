import { findSupportedLocale, type LocaleId } from '#shared/locales';
import { type TextKey, type TextPiece, type TextValues, textsIn } from '#shared/texts';

/** The texts of the page in one language. */
export interface Translation {
  readonly language: LocaleId;
  /** The text of a key, with its values filled in as they are; the key itself when it has none. */
  t(key: TextKey, values?: TextValues): string;
  /** For a key put together from a value, such as an error code: nothing when it has no text. */
  find(key: string, values?: TextValues): string | undefined;
  /** A text whose values or marked parts are drawn as elements of their own. */
  pieces(key: TextKey, values?: TextValues): TextPiece[];
}

/** The one translator of a page. Code outside components asks it directly, at the time it speaks. */
export interface Translator extends Translation {
  /** Switches every text that is on screen. An unknown language changes nothing. */
  changeLanguage(language: string): void;
  /** The texts of this moment: another object after every change of the language. */
  current(): Translation;
  subscribe(listener: () => void): () => void;
}

function translationIn(language: LocaleId): Translation {
  const { text, find, pieces } = textsIn(language);
  return { language, t: text, find, pieces };
}

export function createTranslator(initial: LocaleId): Translator {
  const listeners = new Set<() => void>();
  let translation = translationIn(initial);
  return {
    get language() {
      return translation.language;
    },
    t: (key, values) => translation.t(key, values),
    find: (key, values) => translation.find(key, values),
    pieces: (key, values) => translation.pieces(key, values),
    changeLanguage(language) {
      const id = findSupportedLocale(language)?.id;
      if (!id || id === translation.language) return;
      translation = translationIn(id);
      for (const listener of [...listeners]) listener();
    },
    current: () => translation,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
