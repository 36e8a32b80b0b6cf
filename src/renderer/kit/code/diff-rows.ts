import type { DiffHunk } from '#shared/host';
import { pairChangedLines, type WordRange } from './changed-words.ts';

export interface DiffRow {
  type: DiffHunk['lines'][number]['type'] | 'hunk' | 'fold';
  text: string;
  /** The line's number in the file as it is now; for a deleted line, in the file as it was. */
  number?: number;
  /** The line's place in the text of its side, which is highlighted as a whole. */
  sideLine?: number;
  marks?: readonly WordRange[];
  /** The rows that a fold stands for. */
  hidden?: readonly DiffRow[];
}

/** Unchanged lines that stay beside a change, and how many more make it worth to fold them. */
const CONTEXT = 3;
const MIN_FOLDED = 5;

/** The rows of a hunk, and the texts of both its sides. */
export function diffRows({ header, lines }: DiffHunk) {
  // A hunk without a place in the file ("@@ -41,4 +41,5 @@") has no line numbers.
  const place = /^@@ -(\d+)(?!\d)\S* \+(\d+)/.exec(header);
  const sides = { old: [] as string[], now: [] as string[] };
  const starts = { old: Number(place?.[1]), now: Number(place?.[2]) };
  const rows = lines.map(({ type, text }): DiffRow => {
    const side = type === 'del' ? 'old' : 'now';
    const sideLine = sides[side].length;
    if (type !== 'add') sides.old.push(text);
    if (type !== 'del') sides.now.push(text);
    return { type, text, sideLine, ...(place && { number: starts[side] + sideLine }) };
  });
  const headerRow: DiffRow = { type: 'hunk', text: header };
  const stretches = inStretches(rows);
  markWords(stretches);
  return {
    rows: [...(place ? [headerRow] : []), ...stretches.flatMap(fold)],
    old: sides.old.join('\n'),
    now: sides.now.join('\n'),
  };
}

/** Neighbours of the same type, together. */
function inStretches(rows: readonly DiffRow[]): DiffRow[][] {
  const stretches: DiffRow[][] = [];
  for (const row of rows) {
    const last = stretches.at(-1);
    if (last?.[0]?.type === row.type) last.push(row);
    else stretches.push([row]);
  }
  return stretches;
}

/** Marks the changed words of lines that were deleted and came back in another form. */
function markWords(stretches: readonly DiffRow[][]) {
  for (const [index, deleted] of stretches.entries()) {
    const added = stretches[index + 1] ?? [];
    if (deleted[0]?.type !== 'del' || added[0]?.type !== 'add') continue;
    const textsOf = (rows: readonly DiffRow[]) => rows.map(({ text }) => text);
    for (const pair of pairChangedLines(textsOf(deleted), textsOf(added))) {
      const [old, now] = [deleted[pair.deleted], added[pair.added]];
      if (old) old.marks = pair.marks.deleted;
      if (now) now.marks = pair.marks.added;
    }
  }
}

/** Puts a long stretch without a change behind one row. */
function fold(rows: DiffRow[], index: number, stretches: readonly DiffRow[][]): DiffRow[] {
  const before = index === 0 ? 0 : CONTEXT;
  const end = rows.length - (index === stretches.length - 1 ? 0 : CONTEXT);
  if (rows[0]?.type !== 'context' || end - before < MIN_FOLDED) return rows;
  const hidden = rows.slice(before, end);
  return [...rows.slice(0, before), { type: 'fold', text: '', hidden }, ...rows.slice(end)];
}
