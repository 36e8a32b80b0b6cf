import { diffArrays } from 'diff';

/** A part of a line, by its characters: from `start` up to, not including, `end`. */
export interface WordRange {
  start: number;
  end: number;
}

interface LinePair {
  deleted: number;
  added: number;
  marks: { deleted: WordRange[]; added: WordRange[] };
}

/**
 * Two lines of which more than this part differs count as two lines, not as one that was changed.
 */
const MAX_CHANGED = 0.6;
/** The longest line that is compared word by word, and the most words that may differ. */
const MAX_LINE_LENGTH = 1000;
const MAX_CHANGED_WORDS = 300;
/** The most comparisons of a hunk, and what they may cost: its old words times its new ones. */
const MAX_COMPARISONS = 400;
const MAX_COST = 2_000_000;

const wordsOf = (line: string) => line.match(/[\p{L}\p{N}_$]+|\s+|./gu) ?? [];

/** The least part that differs, in whatever order the words stand. Comparing them takes far longer. */
function leastShare(old: readonly string[], now: readonly string[], length: number): number {
  const left = new Map<string, number>();
  for (const word of old) left.set(word, (left.get(word) ?? 0) + 1);
  let changed = 0;
  for (const word of now) {
    const count = left.get(word) ?? 0;
    if (count > 0) left.set(word, count - 1);
    else changed += word.trim().length;
  }
  for (const [word, count] of left) changed += word.trim().length * count;
  return changed / length;
}

/** The changed words of two lines; nothing when the lines have too little in common. */
export function changedWords(deleted: string, added: string) {
  if (Math.max(deleted.length, added.length) > MAX_LINE_LENGTH) return undefined;
  const [oldWords, newWords] = [wordsOf(deleted), wordsOf(added)];
  const length = Math.max(1, deleted.trim().length + added.trim().length);
  if (leastShare(oldWords, newWords, length) > MAX_CHANGED) return undefined;
  const parts = diffArrays(oldWords, newWords, { maxEditLength: MAX_CHANGED_WORDS });
  if (!parts) return undefined;

  const marks: LinePair['marks'] = { deleted: [], added: [] };
  let [old, now, changed] = [0, 0, 0];
  for (const part of parts) {
    const text = part.value.join('');
    const mark = (ranges: WordRange[], start: number) => {
      changed += text.trim().length;
      if (text.trim()) ranges.push({ start, end: start + text.length });
    };
    if (part.removed) mark(marks.deleted, old);
    else if (part.added) mark(marks.added, now);
    if (!part.added) old += text.length;
    if (!part.removed) now += text.length;
  }
  marks.deleted = joined(marks.deleted, deleted);
  marks.added = joined(marks.added, added);
  const share = changed / length;
  return share > MAX_CHANGED ? undefined : { marks, share };
}

/** Joins parts of which one can as well stand directly after the other: "f(|)|)|" is "f()|)|". */
function joined(ranges: readonly WordRange[], line: string): WordRange[] {
  const result: WordRange[] = [];
  for (const range of ranges) {
    const last = result.at(-1);
    const between = last && line.slice(last.end, range.start);
    if (last && between && line.slice(last.end, range.end).endsWith(between)) {
      last.end += range.end - range.start;
    } else result.push({ ...range });
  }
  return result;
}

/** Finds, in their order, the deleted lines that live on in added ones. */
export function pairChangedLines(deleted: readonly string[], added: readonly string[]): LinePair[] {
  if (deleted.length * added.length > MAX_COMPARISONS) return [];
  const [old, now] = [deleted, added].map((lines) => wordsOf(lines.join('\n')).length);
  if (Number(old) * Number(now) > MAX_COST) return [];
  // best[i][j]: how much the lines from i and j on can have in common, and by which pairs.
  const none = { common: 0, pairs: [] as LinePair[] };
  let below = added.map(() => none).concat(none);
  for (let old = deleted.length - 1; old >= 0; old -= 1) {
    const row = [none];
    for (let now = added.length - 1; now >= 0; now -= 1) {
      const skipped = [below[now], row[0]].reduce((best = none, other = none) =>
        other.common > best.common ? other : best,
      );
      const found = changedWords(deleted[old] ?? '', added[now] ?? '');
      const rest = below[now + 1] ?? none;
      const common = found ? rest.common + 1 - found.share : 0;
      row.unshift(
        found && common > (skipped?.common ?? 0)
          ? { common, pairs: [{ deleted: old, added: now, marks: found.marks }, ...rest.pairs] }
          : (skipped ?? none),
      );
    }
    below = row;
  }
  return below[0]?.pairs ?? [];
}
