import { mentions, searchable } from '#shared/search';

/** What a market offers, as far as every market knows it. */
export interface MarketEntry {
  id: string;
  name: string;
  categories?: readonly string[] | undefined;
}

/** What the user looks for. */
export interface MarketChoice {
  query: string;
  /** Empty for all. */
  category: string;
}

export const EVERYTHING: MarketChoice = { query: '', category: '' };

export const wordsOf = (query: string) => searchable(query.trim());

export interface HeldEntries<Entry> {
  /** Known without a search. They come first, and stand for found ones of the same id. */
  builtIn: readonly Entry[];
  found: readonly Entry[];
  /** What `found` answers, while a later search is still under way. */
  foundFor: string;
}

/**
 * What there is to see of the entries that are held. What was found for "tide" is looked through for
 * "tide tables" at once; for "map" it stays as it is, until the new search has its answer.
 */
export function matchingEntries<Entry extends MarketEntry>(
  { builtIn, found, foundFor }: HeldEntries<Entry>,
  query: string,
  textsOf: (entry: Entry) => readonly (string | undefined)[],
): Entry[] {
  const words = wordsOf(query);
  const matches = (entry: Entry) => mentions(textsOf(entry), words);
  const known = new Set(builtIn.map(({ id }) => id));
  const others = found.filter(({ id }) => !known.has(id));
  return [
    ...builtIn.filter(matches),
    ...(words.includes(wordsOf(foundFor)) ? others.filter(matches) : others),
  ];
}

/** The pages that can be chosen at once: both ends and those around the current one. 0 is a gap. */
export function pageButtons(current: number, last: number): number[] {
  const near = [-2, -1, 0, 1, 2].map((step) => current + step);
  const pages = [...new Set([1, 2, last - 1, last, ...near])]
    .filter((page) => page >= 1 && page <= last)
    .sort((left, right) => left - right);
  return pages.flatMap((page, index) => (page - (pages[index - 1] ?? 0) > 1 ? [0, page] : [page]));
}
