import { searchable } from '#shared/search';
import { cutText } from '#shared/values';

const BEFORE = 60;
const LENGTH = 200;

const folded = (text: string) => searchable(text.normalize('NFD').replace(/\p{M}/gu, ''));

/** The position of the query in the text: as it was typed, else its first word that occurs. */
function placeOf(text: string, query: string): number {
  const exact = searchable(text).indexOf(searchable(query.trim()));
  if (exact >= 0) return exact;
  const words = folded(query).match(/[\p{L}\p{N}]+/gu) ?? [];
  const searched = folded(text);
  const places = words.map((word) => searched.indexOf(word)).filter((place) => place >= 0);
  return places.length > 0 ? Math.min(...places) : 0;
}

/** One line of the text around the first place that the query names. */
export function snippet(text: string, query: string): string {
  const place = placeOf(text, query);
  const from = place <= BEFORE ? 0 : Math.max(0, text.lastIndexOf(' ', place - BEFORE) + 1);
  const start = place - from > BEFORE * 2 ? place - BEFORE : from;
  const cut = cutText(cutText(text, text.length - start, 'end'), LENGTH)
    .replace(/\s+/g, ' ')
    .trim();
  return `${start > 0 ? '…' : ''}${cut}${start + LENGTH < text.length ? '…' : ''}`;
}
