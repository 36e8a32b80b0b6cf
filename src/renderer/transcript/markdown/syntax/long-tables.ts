import type { MarkdownIt, StateBlock } from 'markdown-it';

/** The number of rows that are read and drawn with a table, and that each request adds. */
export const ROWS_AT_ONCE = 250;

/** The rows of a table that were not read with it. */
export interface LaterRows {
  /** The first two lines of the table, which tell its columns. */
  head: string;
  rows: string;
  /** The line that the rows begin in. */
  line: number;
}

/**
 * Reads the beginning of a long table only, as thousands of rows would hold up the page. The rest
 * lies in `meta` of the token that opens it.
 */
export function longTables(markdown: MarkdownIt): void {
  // The parser's first block rule is the one for tables.
  const [readTable] = markdown.block.ruler.getRules('');
  if (!readTable) return;
  const isRow = (state: StateBlock, line: number) =>
    (state.sCount[line] ?? 0) >= state.blkIndent &&
    state.src.slice(state.bMarks[line], state.eMarks[line]).includes('|');

  markdown.block.ruler.at(
    'table',
    (state, first, last, silent) => {
      const cut = first + 2 + ROWS_AT_ONCE;
      if (!readTable(state, first, Math.min(last, cut), silent)) return false;
      if (silent || state.line < cut) return true;
      let end = cut;
      while (end < last && isRow(state, end)) end += 1;
      if (end === cut) return true;
      const textOf = (from: number, to: number) => state.getLines(from, to, state.blkIndent, true);
      const table = state.tokens.findLast(({ type }) => type === 'table_open');
      const later: LaterRows = {
        head: textOf(first, first + 2),
        rows: textOf(cut, end),
        line: cut,
      };
      if (table) Object.assign(table, { meta: later, map: [first, end] });
      state.line = end;
      return true;
    },
    { alt: ['paragraph', 'reference'] },
  );
}
