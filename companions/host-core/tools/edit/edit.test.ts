/*
 * Checks how blocks written as plain text are parsed and applied to a file's text, both held in
 * memory. Table rows carry the text, the blocks and the outcome: new text without warnings, new
 * text with one warning where indentation was shifted, or an error code with a pattern for its
 * message. A last test limits the processor time of a hard search.
 */
import { describe, expect, it } from 'vitest';
import { parseEditBlocks } from '#shared/host';
import { applyEdits } from './apply.ts';

/**
 * Adds no line break after `search` or `replace`, so a text that isn't empty must bring its own,
 * or the next marker would join its last line. `size` lengthens all three markers together.
 */
const block = (search: string, replace: string, size = 7) =>
  `${'<'.repeat(size)} SEARCH\n${search}${'='.repeat(size)}\n${replace}${'>'.repeat(size)} REPLACE\n`;

/**
 * Parsing happens in here too, so a test that expects a throw covers malformed blocks as well as
 * blocks that don't fit.
 */
const edit = (text: string, ops: string) => applyEdits(text, parseEditBlocks(ops));

const SOURCE = `function one() {
  return 1;
}

function two() {
  return 2;
}
`;

describe('an edit', () => {
  it.each([
    [
      'changes the lines that fit',
      SOURCE,
      block('  return 1;\n', '  return 10;\n'),
      SOURCE.replace('1;', '10;'),
    ],
    ['inserts beside a line', 'a\nb\n', block('a\n', 'a\nnew\n'), 'a\nnew\nb\n'],
    [
      'finds lines that repeat their own beginning',
      'a\na\nb\na\na\nb\na\na\nc\n',
      block('a\na\nb\na\na\nc\n', 'x\n'),
      'a\na\nb\nx\n',
    ],
    ['deletes', 'a\nb\nc\n', block('b\n', ''), 'a\nc\n'],
    ['fills an empty file', '', block('', 'a\nb\n'), 'a\nb\n'],
    ['keeps a missing last line break', 'a\nb', block('b\n', 'c\nd\n'), 'a\nc\nd'],
    ['keeps the line breaks of a file', 'a\r\nb\r\n', block('a\n', 'x\ny\n'), 'x\r\ny\r\nb\r\n'],
    [
      'keeps mixed line breaks where it changes nothing',
      'a\r\nb\nc\n',
      block('a\nb\n', 'a\nB\n'),
      'a\r\nB\nc\n',
    ],
    [
      'makes several changes, each against the text as it was',
      'a\nb\n',
      block('b\n', 'a\n') + block('a\n', 'b\n'),
      'b\na\n',
    ],
    ['takes blocks in a code fence', 'a\n', `\`\`\`\n${block('a\n', 'b\n')}\`\`\``, 'b\n'],
    [
      'resolves a merge conflict with longer markers',
      'a\n<<<<<<< HEAD\nx\n=======\ny\n>>>>>>> other\n',
      block('<<<<<<< HEAD\nx\n=======\ny\n>>>>>>> other\n', 'x\n', 9),
      'a\nx\n',
    ],
    [
      'ignores blanks at line ends, and keeps those of unchanged lines',
      'a  \nb\t\nc\n',
      block('a\nb\n', 'a\nB\n'),
      'a  \nB\nc\n',
    ],
  ])('%s', (_, text, ops, expected) => {
    // Empty `warnings` matter here: differing line breaks and blanks at line ends are passed over
    // silently, unlike a shift of indentation.
    expect(edit(text, ops)).toEqual({ text: expected, warnings: [] });
  });

  // SEARCH stands 4 blanks left of the file in one row and 4 right of it in the other. REPLACE has
  // to move by the same amount, so the new `stop()` comes from 4 or from 12 blanks to 8.
  it.each([
    ['less', block('if x:\n    go()\n', 'if y:\n    go()\n    stop()\n')],
    [
      'more',
      block(
        '        if x:\n            go()\n',
        '        if y:\n            go()\n            stop()\n',
      ),
    ],
  ])('moves lines that are indented %s than the file to their place', (_, ops) => {
    const { text, warnings } = edit('def f():\n    if x:\n        go()\n', ops);
    expect(text).toBe('def f():\n    if y:\n        go()\n        stop()\n');
    expect(warnings).toHaveLength(1);
  });

  // Two exact places for `x` give EDIT_BLOCK_UNRESOLVED, but two that fit only after a shift give
  // EDIT_REPAIR_AMBIGUOUS. In the uneven row `a` would need 1 blank and `b` 3, so no single shift
  // fits both.
  it.each([
    [
      'lines that are not there',
      'a\n',
      block('b\n', 'c\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /No line of SEARCH is in the file.$/,
    ],
    [
      'a line with another word',
      '\ntest_must_fail git stash tally extra &&\nother\n',
      block('test_must_fail git stash count extra\n', 'c\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /No line of SEARCH is in the file. The nearest lines are:\n2\ttest_must_fail/,
    ],
    [
      'a part of a line',
      'let a = 1;\n',
      block('a = 1\n', 'a = 2\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /nearest lines are:\n1\tlet a = 1;/,
    ],
    [
      'several places',
      'x\na\nx\n',
      block('x\n', 'y\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /2 places \(from lines 1, 3\)/,
    ],
    [
      'several places with another indentation',
      '  x\n    x\n',
      block('x\n', 'y\n'),
      'EDIT_REPAIR_AMBIGUOUS',
      /2 places/,
    ],
    [
      'uneven indentation',
      ' a\n   b\n',
      block('a\nb\n', 'c\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /nearest lines are:\n1\t a\n2\t {3}b/,
    ],
    [
      'blanks in the place of tabs',
      'a\n{\n\tb\n\t\tc\n}\n',
      block('{\n  b\n    c\n', 'd\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /fits from line 2 on, but for its indentation: the file has tabs there/,
    ],
    [
      'line numbers',
      'a\nb\n',
      block('1\ta\n2\tb\n', 'c\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /Leave out the line numbers that Read shows. The nearest lines are:\n1\ta\n2\tb/,
    ],
    [
      'a change that is made already',
      'new\n',
      block('old\n', 'new\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /there already, from line 1/,
    ],
    [
      'an empty search in a file with content',
      'a\n',
      block('', 'b\n'),
      'EDIT_PARSE_FAILED',
      /SEARCH is empty/,
    ],
    [
      'blocks that overlap',
      'a\nb\nc\n',
      block('a\nb\n', 'x\n') + block('b\nc\n', 'y\n'),
      'EDIT_RANGE_INVALID',
      /line 2/,
    ],
    [
      'one wrong block of two',
      'a\nb\n',
      block('a\n', 'x\n') + block('z\n', 'y\n'),
      'EDIT_BLOCK_UNRESOLVED',
      /^Nothing was changed. Block 2: /,
    ],
    [
      'text outside of blocks',
      'a\n',
      `Here it is:\n${block('a\n', 'b\n')}`,
      'EDIT_PARSE_FAILED',
      /Line 1 /,
    ],
    [
      'two dividing lines',
      'a\n',
      block('a\n=======\nb\n', 'c\n'),
      'EDIT_PARSE_FAILED',
      /with 9 characters/,
    ],
    [
      'a block without an end',
      'a\n',
      '<<<<<<< SEARCH\na\n=======\nb\n',
      'EDIT_PARSE_FAILED',
      /no end/,
    ],
    ['no block', 'a\n', '', 'EDIT_PARSE_FAILED', /no block/],
  ])('refuses %s', (_, text, ops, errorCode, message) => {
    expect(() => edit(text, ops)).toThrow(
      expect.objectContaining({ errorCode, message: expect.stringMatching(message) }),
    );
  });

  // Equal lines are the worst case for a plain search: 2,000 of them fit at each of about 148,000
  // starts before `end` fails, some 296 million comparisons.
  it('is as good in a file of very many lines', () => {
    const text = 'same\n'.repeat(150_000);
    const whole = edit(`${text}end\n`, block('end\n', 'new\n'));
    expect(whole.text).toBe(`${text}new\n`);
    // Counts microseconds of processor time, not time on the clock, so waiting for other programs
    // does not count; the limit is 3 seconds.
    const begun = process.cpuUsage();
    expect(() => edit(text, block(`${'same\n'.repeat(2000)}end\n`, 'x\n'))).toThrow(/not in/);
    expect(process.cpuUsage(begun).user).toBeLessThan(3_000_000);
  });
});
