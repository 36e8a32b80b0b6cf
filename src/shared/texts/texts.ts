import type { LocaleId } from '#shared/locales';
import english from '../../../resources/texts/en.json';

type StoredKey = keyof typeof english;
type CountedKey = StoredKey extends infer Key
  ? Key extends `${infer Stem}_other`
    ? Stem
    : never
  : never;

/** The name of a text, such as "chat.stop". A counted text is asked for without "_one", "_other". */
export type TextKey = StoredKey | CountedKey;

/** The codes of those failures that have a text, by which the user learns of them. */
export type ToldCode = {
  [Key in StoredKey]: Key extends `errors.${infer Code}` ? Code : never;
}[StoredKey];

/** Values for the places "{{name}}" of a text. `count` also chooses between singular and plural. */
export type TextValues = Readonly<Record<string, string | number>>;

/** The texts of one language that differ from the English ones. */
export type Translation = { readonly [Key in StoredKey]?: string };

export type TranslatedLocale = Exclude<LocaleId, 'en'>;

/** The languages whose texts a reader is shown, the best first. English stands behind them all. */
export function translationsFor(locale: LocaleId): TranslatedLocale[] {
  // Readers of Traditional Chinese get along better with Simplified Chinese than with English.
  if (locale === 'zh-TW') return ['zh-TW', 'zh-CN'];
  return locale === 'en' ? [] : [locale];
}

/** A part of a text that has to look different from the rest. */
export interface TextPiece {
  text: string;
  /** The placeholder that this value stands for. */
  value?: string;
  /** The tag that encloses it, such as "highlight". */
  tag?: string;
}

/** The texts of the interface in one language; English where a translation is missing. */
export interface Texts {
  readonly locale: LocaleId;
  text(key: TextKey, values?: TextValues): string;
  /**
   * For a key that was put together from a value, such as an error code: nothing when it has no
   * text.
   */
  find(key: string, values?: TextValues): string | undefined;
  /** The same text in pieces, for a screen that draws some of them as elements of their own. */
  pieces(key: TextKey, values?: TextValues): TextPiece[];
}

interface Source {
  texts: Readonly<Record<string, string | undefined>>;
  plurals: Intl.PluralRules;
}

/**
 * Looks texts up in the translations, the best first, and then in English. `always` holds values
 * that any text may use, such as the service's hosts.
 */
export function createTexts(
  locale: LocaleId,
  translations: readonly Translation[] = [],
  always: TextValues = {},
): Texts {
  const sources: Source[] = [
    ...translations.map((texts) => ({ texts, plurals: new Intl.PluralRules(locale) })),
    { texts: english, plurals: new Intl.PluralRules('en') },
  ];

  const template = (key: string, values: TextValues | undefined): string | undefined => {
    for (const { texts, plurals } of sources) {
      for (const name of formsOf(key, values?.count, plurals)) {
        if (Object.hasOwn(texts, name)) return texts[name];
      }
    }
    return undefined;
  };
  const find = (key: string, values?: TextValues) => {
    const found = template(key, values);
    return found === undefined ? undefined : fill(found, { ...always, ...values });
  };

  return {
    locale,
    find,
    text: (key, values) => find(key, values) ?? key,
    pieces: (key, values) => cut(template(key, values) ?? key, { ...always, ...values }),
  };
}

/**
 * The keys of a counted text, the best first. Some singular texts carry no ending, and some
 * languages have more plurals than texts: "_other" serves those.
 */
function formsOf(
  key: string,
  count: string | number | undefined,
  plurals: Intl.PluralRules,
): string[] {
  if (typeof count !== 'number') return [key];
  const form = plurals.select(count);
  return form === 'one'
    ? [`${key}_one`, key, `${key}_other`]
    : [`${key}_${form}`, `${key}_other`, key];
}

/** The dialogs of the main process write "{name}", all others "{{name}}". */
const PLACEHOLDER = /\{\{(\w+)\}\}|\{(\w+)\}/g;

/** One pass: what a value says is never taken for a placeholder. */
function fill(template: string, values: TextValues): string {
  return template.replace(PLACEHOLDER, (placeholder, double, single) =>
    String(values[double ?? single] ?? placeholder),
  );
}

function cut(template: string, values: TextValues): TextPiece[] {
  const pieces: TextPiece[] = [];
  // Every third part is what a pair of tags encloses, the one before it the name of the tag.
  const parts = template.split(/<(\w+)>(.*?)<\/\1>/);
  for (let index = 0; index < parts.length; index += 3) {
    const tag = parts[index - 2];
    if (tag) pieces.push(...cutAtValues(parts[index - 1] ?? '', values, tag));
    pieces.push(...cutAtValues(parts[index] ?? '', values));
  }
  return pieces;
}

function cutAtValues(template: string, values: TextValues, tag?: string): TextPiece[] {
  return template.split(/(\{\{\w+\}\})/).flatMap((text, index) => {
    if (!text) return [];
    const piece: TextPiece = { text: fill(text, values) };
    if (index % 2 === 1) piece.value = text.slice(2, -2);
    if (tag) piece.tag = tag;
    return [piece];
  });
}
