import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it';

/*
 * Formulas stand between dollar signs, or between \( … \) and \[ … \]. A token "math" holds the
 * source of one; `block` tells that it is drawn large, on a line of its own.
 */

/** How far the end of a formula is looked for, so that many beginnings cost no more than one. */
const MAX_LINES = 100;
const INLINE = [
  /\$\$([^$]+)\$\$/y,
  // No blanks at its edges, and no digit behind it: "$5 and $10" are two prices.
  /\$(?![\s$])((?:[^$\\\n]|\\[^\n]|\n(?!\s*\n))*?)(?<!\s)\$(?!\d)/y,
  /\\\((.{1,2000}?)\\\)/sy,
  /\\\[(.{1,2000}?)\\\]/sy,
];

function readInline(state: StateInline, silent: boolean): boolean {
  if (!/[$\\]/.test(state.src.charAt(state.pos))) return false;
  for (const pattern of INLINE) {
    pattern.lastIndex = state.pos;
    const match = pattern.exec(state.src);
    if (!match?.[1]?.trim() || pattern.lastIndex > state.posMax) continue;
    if (!silent) {
      const token = state.push('math', '', 0);
      token.content = match[1];
      token.block = match[0].startsWith('\\[');
    }
    state.pos += match[0].length;
    return true;
  }
  return false;
}

const ENDS = new Map([
  ['$$', '$$'],
  ['\\[', '\\]'],
]);

function readBlock(state: StateBlock, first: number, last: number, silent: boolean): boolean {
  const lineAt = (line: number) => state.getLines(line, line + 1, state.blkIndent, false).trim();
  const indentOf = (line: number) => (state.sCount[line] ?? 0) - state.blkIndent;
  const opening = lineAt(first);
  const end = ENDS.get(opening.slice(0, 2));
  if (!end || indentOf(first) > 3) return false;
  if (!state.src.includes(end, (state.bMarks[first] ?? 0) + 2)) return false;

  const lines = [opening.slice(2)];
  while (!lines.at(-1)?.includes(end)) {
    const line = first + lines.length;
    if (line >= last || indentOf(line) < 0 || lines.length > MAX_LINES) return false;
    lines.push(lineAt(line));
  }
  const source = lines.join('\n');
  // A formula with words behind it stands in a sentence.
  if (source.indexOf(end) !== source.length - end.length) return false;
  if (silent) return true;

  state.line = first + lines.length;
  const token = state.push('math', '', 0);
  token.content = source.slice(0, -end.length);
  token.block = true;
  token.map = [first, state.line];
  return true;
}

export function mathSyntax(markdown: MarkdownIt): void {
  // Before a backslash is taken for one that makes the next sign plain.
  markdown.inline.ruler.before('escape', 'math', readInline);
  markdown.block.ruler.before('fence', 'math', readBlock, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  });
}
