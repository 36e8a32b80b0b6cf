/*
 * Turns a parsed table into Markdown and CSV in one pass. The rows among the table's children come
 * first, then those that the parser keeps as later rows; each row's cells are read as text once,
 * and both formats are made from that. Markdown prefers the row's own source, so the cell text
 * serves it only where there is none.
 */
import { countLaterRows, readLaterRows } from './syntax/parse.ts';
import type { MarkdownChild, MarkdownNode } from './syntax/tree.ts';

export interface TableExport {
  markdown: string;
  csv: string;
}

/** The text of a cell, with formulas in their source and pictures by their names. */
function cellText(child: MarkdownChild): string {
  if (typeof child === 'string') return child;
  // In CSV this break stays inside the quoted field; markdownCell makes it "<br>" again.
  if (child.tag === 'br') return '\n';
  if (child.tag === 'img') return String(child.attributes.alt ?? '');
  return child.children.map(cellText).join('');
}

/**
 * Looks at direct children only, so the rows of a table nested in a cell are not mixed in.
 */
const elementsIn = ({ children }: MarkdownNode, tags: RegExp) =>
  children.filter((child) => typeof child === 'object' && tags.test(child.tag)) as MarkdownNode[];

function tableRows(table: MarkdownNode): MarkdownNode[] {
  const rows = elementsIn(table, /^(?:tr|thead|tbody|tfoot)$/).flatMap((part) =>
    part.tag === 'tr' ? [part] : elementsIn(part, /^tr$/),
  );
  return [...rows, ...readLaterRows(table, countLaterRows(table))];
}

const cellsOf = (row: MarkdownNode) => elementsIn(row, /^t[hd]$/);

const MARKERS = new Map<unknown, string>([
  ['center', ':---:'],
  ['right', '---:'],
  ['left', ':---'],
]);

/**
 * Backslashes go first. Were pipes escaped before them, "a|b" would become "a\|b" and then
 * "a\\|b", where the pipe splits the cell again.
 */
const markdownCell = (text: string) =>
  text
    .replaceAll('\\', '\\\\')
    .replaceAll('|', '\\|')
    .replace(/\r\n|\n/g, '<br>');

const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`;

const PLAIN_NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

/** A field of a CSV file. What a spreadsheet would take for a formula begins with a "'". */
export function csvCell(text: string): string {
  // Numbers are exempt, so "-5" stays a number while "-x" becomes "'-x". Blanks before the sign do
  // not hide it.
  const isFormula = !PLAIN_NUMBER.test(text) && /^(?:\s*[=+\-@]|[\t\r\n])/.test(text);
  return `"${isFormula ? "'" : ''}${text.replaceAll('"', '""')}"`;
}

/** A table as text. Rows that were written in Markdown are copied as they were written. */
export function tableExport(
  table: MarkdownNode,
  readSource: (start: number, end: number) => string,
): TableExport {
  const all = tableRows(table);
  const rows = all.map((row) => {
    const cells = cellsOf(row).map((cell) => cell.children.map(cellText).join(''));
    const { start, end } = row;
    // Compared with undefined because 0 is a valid start. An empty slice falls through to the row
    // built from its cells.
    const written = start !== undefined && end !== undefined ? readSource(start, end).trim() : '';
    return {
      markdown: written || line(cells.map(markdownCell)),
      csv: cells.map(csvCell).join(','),
    };
  });
  const [head, ...body] = rows.map((row) => row.markdown);
  const [first] = all;
  // One marker for each cell of the first row; a cell without a known alignment gets "---".
  const markers = first
    ? cellsOf(first).map((cell) => MARKERS.get(cell.attributes.align) ?? '---')
    : [];
  // The mark at the front lets spreadsheets recognise UTF-8. A table without rows gives empty
  // Markdown, and a CSV of just that mark and a line break.
  return {
    markdown: head === undefined ? '' : [head, line(markers), ...body].join('\n'),
    csv: `\uFEFF${rows.map(({ csv }) => csv).join('\r\n')}\r\n`,
  };
}
