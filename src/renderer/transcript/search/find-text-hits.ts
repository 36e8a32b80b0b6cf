import { searchable } from '#shared/search';
/** A part of a text: offsets in UTF-16 units, the end exclusive. */
export type TextHit = [start: number, end: number];

/** The places of a text that match the query, whatever the case. Hits never overlap. */
export function findTextHits(text: string, query: string): TextHit[] {
  const needle = searchable(query.trim());
  if (!needle) return [];
  const haystack = searchable(text);
  const hits: TextHit[] = [];
  let at = haystack.indexOf(needle);
  while (at >= 0) {
    const end = at + needle.length;
    hits.push([at, end]);
    at = haystack.indexOf(needle, end);
  }
  return hits;
}
