/*
 * Checks the two texts that tableExport makes of a parsed table, and how csvCell quotes single
 * fields. The sources go through the real parser, so these tests also depend on the shape of its
 * tree.
 */
import { expect, it } from 'vitest';
import { nextMarkdownBlocks } from './syntax/parse.ts';
import { csvCell, tableExport } from './table-export.ts';

function exported(source: string) {
  // Only the first block is looked at. A table written in HTML is the first child of an "html"
  // block, one in Markdown is the block itself.
  const [block] = nextMarkdownBlocks(source).blocks;
  const table = block?.tag === 'html' ? block.children[0] : block;
  if (typeof table !== 'object') throw new Error('there is no table');
  return tableExport(table, (start, end) => source.slice(start, end));
}

it('copies rows as they were written, and saves what they say', () => {
  // The row of markers is the one line not copied: ":-:" comes back as ":---:".
  const source = '| *a* | b \\| c |\n|:-:|--:|\n| $x$ | ![cat](c.png) |\n| `1` | |';
  expect(exported(source)).toEqual({
    markdown: '| *a* | b \\| c |\n| :---: | ---: |\n| $x$ | ![cat](c.png) |\n| `1` | |',
    csv: '\uFEFF"a","b | c"\r\n"x","cat"\r\n"1",""\r\n',
  });
});

it('takes all rows of a long table along, also of one in a quotation', () => {
  const rows = Array.from({ length: 1000 }, (_, row) => `| ${row} | *x* |`);
  const table = ['| a | b |', '| --- | --- |', ...rows];
  const { markdown, csv } = exported(`${table.join('\n')}\n\nThat was it.`);
  expect(markdown).toBe(table.join('\n'));
  // The CSV ends with a line break, so the last piece after splitting is empty.
  expect(csv.split('\r\n').slice(-2)).toEqual(['"999","x"', '']);
  const [quotation] = nextMarkdownBlocks(`> ${table.join('\n> ')}`).blocks;
  const quoted = quotation?.children[0];
  // With a reader that returns nothing, Markdown rows would be built from their cells; only the
  // CSV is compared.
  expect(typeof quoted === 'object' && tableExport(quoted, () => '').csv).toBe(csv);
});

it('writes a table of HTML anew', () => {
  // The pipe gets a backslash, and the break passes through "\n" back to "<br>".
  const source = '<table><tr><th>a|b</th></tr><tr><td>c<br>d</td></tr></table>';
  expect(exported(source).markdown).toBe('| a\\|b |\n| --- |\n| c<br>d |');
});

it.each([
  ['=1+1', `"'=1+1"`],
  ['  -x', `"'  -x"`],
  ['\tx', `"'\tx"`],
  ['say "hi"', '"say ""hi"""'],
  ['-5', '"-5"'],
  ['+3.25', '"+3.25"'],
  ['1e-3', '"1e-3"'],
])('a spreadsheet takes %j for no formula', (text, cell) => {
  expect(csvCell(text)).toBe(cell);
});
