/** Scripts that put no blanks between words: each of their signs is a word of its own here. */
const SIGN =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/gu;

/** The text with its words apart, as the index takes them. */
export const separated = (text: string) => text.replace(SIGN, ' $& ');

/**
 * The index query for what somebody typed: every word must occur, signs that stand together must
 * stand together, and the last word may be the beginning of one. Nothing for a text without words.
 */
export function matchExpression(query: string): string | undefined {
  const words = query.normalize().match(/[\p{L}\p{M}\p{N}]+/gu);
  if (!words) return undefined;
  const phrases = words.map((word, index) => {
    const ending = index === words.length - 1 ? ' *' : '';
    // In small letters, "I" may have become the "i" without a dot that Turkish has.
    const spellings = [...new Set([word, word.replaceAll('ı', 'i')])];
    const phrase = spellings
      .map((spelling) => `"${separated(spelling).trim().replace(/\s+/g, ' ')}"${ending}`)
      .join(' OR ');
    return spellings.length > 1 ? `(${phrase})` : phrase;
  });
  return phrases.join(' AND ');
}
