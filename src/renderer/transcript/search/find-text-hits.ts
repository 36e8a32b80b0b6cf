/** A part of a text: offsets in UTF-16 units, the end exclusive. */
export type TextHit = [start: number, end: number];

/** The bounds of the source character for each unit of the text in lower case. */
function sourceBounds(text: string): TextHit[] {
  let offset = 0;
  return [...text].flatMap((character) => {
    const bounds: TextHit = [offset, offset + character.length];
    offset += character.length;
    return Array.from({ length: character.toLowerCase().length }, () => bounds);
  });
}

/** The places of a text that match the query, whatever the case. Hits never overlap. */
export function findTextHits(text: string, query: string): TextHit[] {
  const needle = query.trim().toLowerCase();
  if (!needle) return [];
  const haystack = text.toLowerCase();
  const bounds = haystack.length === text.length ? undefined : sourceBounds(text);
  const hits: TextHit[] = [];
  let at = haystack.indexOf(needle);
  while (at >= 0) {
    const behind = at + needle.length;
    const start = bounds?.[at]?.[0] ?? at;
    const end = bounds?.[behind - 1]?.[1] ?? behind;
    const last = hits.at(-1);
    if (last && last[1] > start) last[1] = end;
    else hits.push([start, end]);
    at = haystack.indexOf(needle, behind);
  }
  return hits;
}
