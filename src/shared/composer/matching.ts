import { searchable } from '#shared/search';
/** How well a text answers to what was typed, and which parts of it do: [start, end). */
export interface Match {
  score: number;
  ranges: [start: number, end: number][];
}

const MATCH_SCORE_EXACT = 100;
const MATCH_SCORE_PREFIX = 80;
const MATCH_SCORE_SUBSTRING = 50;
const MATCH_SCORE_PATH = 30;
const MATCH_SCORE_SUBSEQUENCE = 10;
const MATCH_SCORE_FOLDER_BONUS = 10;

/** The characters of the query in their order, neighbours joined to one range. */
function subsequenceRanges(query: string, text: string): Match['ranges'] | undefined {
  const ranges: Match['ranges'] = [];
  let from = 0;
  for (const character of query) {
    const index = text.indexOf(character, from);
    if (index < 0) return undefined;
    from = index + character.length;
    const last = ranges.at(-1);
    if (last?.[1] === index) last[1] = from;
    else ranges.push([index, from]);
  }
  return ranges;
}

function scattered(query: string, text: string): Match | undefined {
  const ranges = subsequenceRanges(query, text);
  return ranges && { score: MATCH_SCORE_SUBSEQUENCE, ranges };
}

/** For commands. Letter case does not count. */
export function scoreTextMatch(query: string, text: string): Match | undefined {
  if (query === '') return { score: 0, ranges: [] };
  const [wanted, given] = [searchable(query), searchable(text)];
  const start = given.indexOf(wanted);
  if (start < 0) return scattered(wanted, given);
  return {
    score: start === 0 ? MATCH_SCORE_EXACT : MATCH_SCORE_SUBSTRING,
    ranges: [[start, start + wanted.length]],
  };
}

function scoreFile(wanted: string, path: string): Match | undefined {
  const nameStart = path.lastIndexOf('/') + 1;
  // A query with a slash is not found in a name.
  const inName = path.indexOf(wanted, nameStart);
  const start = inName < 0 ? path.indexOf(wanted) : inName;
  if (start < 0) return scattered(wanted, path);
  const end = start + wanted.length;
  let score = MATCH_SCORE_PATH;
  if (inName === nameStart) score = end === path.length ? MATCH_SCORE_EXACT : MATCH_SCORE_PREFIX;
  else if (inName > nameStart) score = MATCH_SCORE_SUBSTRING;
  return { score, ranges: [[start, end]] };
}

/** For paths: the name counts more than the folders before it, a folder more than a file. */
export function scorePathMatch(
  query: string,
  path: string,
  kind: 'file' | 'dir' = 'file',
): Match | undefined {
  const match =
    query === '' ? { score: 0, ranges: [] } : scoreFile(searchable(query), searchable(path));
  return (
    match && { ...match, score: match.score + (kind === 'dir' ? MATCH_SCORE_FOLDER_BONUS : 0) }
  );
}

export interface Scored {
  score: number;
  text: string;
}

/** Best first; of equal ones the shorter text, then the one that comes first by its characters. */
function compareMatches(left: Scored, right: Scored): number {
  return (
    right.score - left.score ||
    left.text.length - right.text.length ||
    Number(left.text > right.text) - Number(left.text < right.text)
  );
}

/** The best `limit` items. Equal ones stay in their order. */
export function topMatches<Item>(
  items: Iterable<Item>,
  limit: number,
  score: (item: Item) => Scored,
): Item[] {
  const best: { item: Item; scored: Scored }[] = [];
  for (const item of items) {
    const scored = score(item);
    const last = best.length === limit ? best.at(-1) : undefined;
    // Of a long list, nearly everything ends here.
    if (last && compareMatches(scored, last.scored) >= 0) continue;
    const place = best.findIndex((kept) => compareMatches(scored, kept.scored) < 0);
    if (place >= 0) best.splice(place, 0, { item, scored });
    else if (best.length < limit) best.push({ item, scored });
    if (best.length > limit) best.pop();
  }
  return best.map(({ item }) => item);
}
