const plain = (text: string) => text.toLocaleLowerCase().replace(/[-_\s]+/g, ' ');

/**
 * Whether one of the texts has the words that somebody looks for. "release notes" also finds
 * "release-notes", as many things are named by their folder. Without any words, everything is found.
 */
export function mentions(texts: readonly (string | undefined)[], words: string): boolean {
  const wanted = plain(words.trim());
  return wanted === '' || texts.some((text) => text !== undefined && plain(text).includes(wanted));
}
