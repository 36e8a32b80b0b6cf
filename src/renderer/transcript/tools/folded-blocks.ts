import type { MatchesToolBlock, NoteToolBlock, ToolResultBlock } from './tool-blocks.ts';

/** A block that stands on a sheet of its own. */
export type SheetBlock = Exclude<ToolResultBlock, NoteToolBlock>;

/** A folded block draws only this much, which is a little more than can be seen of it. */
const FOLDED_LINES = 40;
const FOLDED_CHARS = 10_000;
const FOLDED_ITEMS = 15;

interface Beginning {
  beginning: SheetBlock;
  /** How many lines follow. */
  moreLines: number;
}

/** The part of a block that shows while it is folded. Most blocks are never read to their end. */
export function beginningOf(block: SheetBlock): Beginning {
  const whole = { beginning: block, moreLines: 0 };
  if (block.kind === 'code') {
    const { text } = block;
    const end = endOfLines(text);
    const rest = text.slice(end).trimEnd();
    if (!rest) return whole;
    const moreLines = Math.max(1, rest.split('\n').length - 1);
    return { beginning: { ...block, text: text.slice(0, end) }, moreLines };
  }
  if (block.kind === 'files' && block.paths.length > FOLDED_ITEMS) {
    const moreLines = block.paths.length - FOLDED_ITEMS + block.hidden;
    const paths = block.paths.slice(0, FOLDED_ITEMS);
    return { beginning: { ...block, paths, hidden: 0 }, moreLines };
  }
  return block.kind === 'matches' ? beginningOfMatches(block) : whole;
}

function endOfLines(text: string): number {
  let end = -1;
  for (let line = 0; line < FOLDED_LINES; line += 1) {
    end = text.indexOf('\n', end + 1);
    if (end < 0) return Math.min(text.length, FOLDED_CHARS);
  }
  return Math.min(end, FOLDED_CHARS);
}

function beginningOfMatches(block: MatchesToolBlock): Beginning {
  let room = FOLDED_ITEMS;
  let moreLines = block.hidden;
  const groups = block.groups.flatMap(({ path, lines }) => {
    const shown = lines.slice(0, Math.max(0, room));
    room -= lines.length;
    moreLines += lines.length - shown.length;
    return shown.length > 0 ? [{ path, lines: shown }] : [];
  });
  return { beginning: { ...block, groups, hidden: 0 }, moreLines };
}
