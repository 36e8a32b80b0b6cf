import { structuredPatch } from 'diff';
import type { DiffHunk } from '#shared/host';

export interface ChangedLines {
  additions: number;
  deletions: number;
  hunks: DiffHunk[];
  /** True when the change is too large to be shown. */
  truncated: boolean;
}

/** The transcript keeps this much of one change. */
const MAX_SHOWN_LINES = 2000;
const MAX_SHOWN_CHARS = 200_000;

const CONTEXT_LINES = 3;
/** Comparing texts with little in common takes long, and nobody reads the outcome. */
const MAX_EDIT_LENGTH = 1500;

const TYPES = { '+': 'add', '-': 'del', ' ': 'context' } as const;

function linesOf(text: string): string[] {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Counts the lines between the first and the last difference as exchanged. */
function roughCounts(before: string, after: string) {
  const [old, now] = [linesOf(before), linesOf(after)];
  const shorter = Math.min(old.length, now.length);
  let head = 0;
  while (head < shorter && old[head] === now[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && old.at(-1 - tail) === now.at(-1 - tail)) tail += 1;
  return { additions: now.length - head - tail, deletions: old.length - head - tail };
}

/**
 * The lines in which two texts differ, with those around them that are shown, and how many come
 * before. Comparing the same lines of a long file with each other would take most of the time.
 */
function differingPart(before: string, after: string) {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before.charCodeAt(head) === after.charCodeAt(head)) head += 1;
  let tail = 0;
  const isSameAtEnd = () =>
    before.charCodeAt(before.length - 1 - tail) === after.charCodeAt(after.length - 1 - tail);
  while (tail < shorter - head && isSameAtEnd()) tail += 1;

  let start = head;
  let end = before.length - tail;
  for (let line = 0; line <= CONTEXT_LINES; line += 1) {
    // From the beginning of a line, the one before it is looked for.
    const from = line === 0 ? start - 1 : start - 2;
    start = from < 0 ? 0 : before.lastIndexOf('\n', from) + 1;
    end = before.indexOf('\n', end) + 1 || before.length;
  }
  let skipped = 0;
  for (let at = before.indexOf('\n'); at >= 0 && at < start; at = before.indexOf('\n', at + 1)) {
    skipped += 1;
  }
  const kept = before.length - end;
  return {
    old: before.slice(start, end),
    now: after.slice(start, after.length - kept),
    skipped,
  };
}

/** The lines by which two texts differ. */
export function changedLines(before: string, after: string): ChangedLines {
  const { old, now, skipped } = differingPart(before, after);
  const patch = structuredPatch('', '', old, now, '', '', {
    context: CONTEXT_LINES,
    maxEditLength: MAX_EDIT_LENGTH,
  });
  if (!patch) return { ...roughCounts(old, now), hunks: [], truncated: true };

  // A side without lines is named by the line before it.
  const range = (start: number, count: number) =>
    `${skipped + (count ? start : start - 1)},${count}`;
  const hunks = patch.hunks.map(({ oldStart, oldLines, newStart, newLines, lines }) => ({
    header: `@@ -${range(oldStart, oldLines)} +${range(newStart, newLines)} @@`,
    lines: lines.flatMap((line) => {
      const type = TYPES[line.charAt(0) as keyof typeof TYPES];
      return type ? [{ type, text: line.slice(1).replace(/\r$/, '') }] : [];
    }),
  }));
  const lines = hunks.flatMap((hunk) => hunk.lines);
  const count = (type: string) => lines.filter((line) => line.type === type).length;
  const chars = lines.reduce((sum, { text }) => sum + text.length, 0);
  const truncated = lines.length > MAX_SHOWN_LINES || chars > MAX_SHOWN_CHARS;
  return {
    additions: count('add'),
    deletions: count('del'),
    hunks: truncated ? [] : hunks,
    truncated,
  };
}
