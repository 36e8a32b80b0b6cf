/**
 * A text as it is compared in searches: without a difference between large and small letters, nor
 * between the two kinds of "i" of Turkish. It comes out alike on computers in any language, and has the
 * length that it had.
 */
export const searchable = (text: string): string => text.replaceAll(/[İı]/g, 'i').toLowerCase();

const plain = (text: string) => searchable(text).replace(/[-_\s]+/g, ' ');

/**
 * Whether one of the texts has the words that somebody looks for. "release notes" also finds
 * "release-notes", as many things are named by their folder. Without any words, everything is found.
 */
export function mentions(texts: readonly (string | undefined)[], words: string): boolean {
  const wanted = plain(words.trim());
  return wanted === '' || texts.some((text) => text !== undefined && plain(text).includes(wanted));
}
