/*
 * A text that streams in mostly ends within something: bold words, code, a link. Its marks would
 * stand there as letters until the last of them has come, and then vanish.
 */

/** Longer lines show as they come. */
const MAX_LINE_LENGTH = 2000;
const FENCE = /^[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*(`{3,}|~{3,})(.*)$/gm;
const MARK = /\\.|`+|\*\*?|~~/g;
/** The beginning of a picture, of a tag or of a task's box, which says nothing yet. */
const BEGINNING =
  /(?:!\[[^\]]*(?:\](?:\([^()\s]*)?)?|<\/?[a-z0-9]*|(?<=^\s*(?:[-*+]|\d+[.)])\s)\[[ x]?\]?\s*)$/i;
/** Only its words show before its address is complete. */
const HALF_A_LINK = /\[([^[\]]+)\]\([^()\s]*$|(?<=^|\s)\[(?:(\p{L}[^[\]]*)\]?)?$/u;

function endsInFence(text: string): boolean {
  let open = '';
  for (const [, mark = '', rest = ''] of text.matchAll(FENCE)) {
    if (!open) open = mark;
    else if (mark.startsWith(open) && !rest.trim()) open = '';
  }
  return open !== '';
}

/** Completes what a line, or a cell of a table, ends within. */
function finishPiece(piece: string): string {
  let open: string[] = [];
  for (const { 0: mark, index } of piece.matchAll(MARK)) {
    const [before = '', after = ''] = [piece[index - 1], piece[index + mark.length]];
    const isInCode = open.at(-1)?.startsWith('`');
    if (isInCode ? open.at(-1) === mark : open.includes(mark)) {
      open = open.filter((one) => one !== mark);
    } else if (isInCode || mark.startsWith('\\') || /\w/.test(before) || /\s/.test(after)) continue;
    else if (after) open.push(mark);
    else return finishPiece(piece.slice(0, index));
  }
  const marks = open.toReversed().join('');
  if (marks.startsWith('`')) return piece + marks;
  const said = piece.replace(BEGINNING, '').replace(HALF_A_LINK, '$1$2');
  if (said.length < piece.length) return finishPiece(said);
  return marks ? piece.replace(/[*~]$/, '').trimEnd() + marks : piece;
}

/** A text that ends within something, as it will look when that is complete. */
export function finishMarks(text: string): string {
  const lineStart = text.lastIndexOf('\n') + 1;
  const line = text.slice(lineStart);
  if (line.length > MAX_LINE_LENGTH || !/[*`~<[]/.test(line) || endsInFence(text)) return text;
  const start = /^\s*\|/.test(line) ? text.lastIndexOf('|') + 1 : lineStart;
  return text.slice(0, start) + finishPiece(text.slice(start));
}
