/*
 * Checks that the heads of documents are read and written by matching rules. Given heads go
 * straight through `parseFrontMatter`; others are first written by `changeFrontMatter` and then
 * read back. The `yaml` parser reads written heads as well, so a value has to mean the same
 * outside this code.
 */
import { expect, it } from 'vitest';
import { parse } from 'yaml';
import { changeFrontMatter, parseFrontMatter } from './index.ts';

it.each([
  ['a value in quotes', 'description: "Use when: asked"', 'Use when: asked'],
  ['a sign that is written with a backslash', 'description: "One\\ntwo."', 'One\ntwo.'],
  ['a quote between single ones', "description: 'The author''s own'", "The author's own"],
  ['a text over several lines', 'description: >-\n  One\n  two.\nname: x', 'One two.'],
  ['lines that stay lines', 'description: |\n  One\n  two.', 'One\ntwo.'],
  [
    'a text that a formatter broke',
    'description: "Use it when:\n  asked: twice"\nname: x',
    'Use it when: asked: twice',
  ],
  ['a list with an item a line', 'description:\n- Read\n- "Grep"', 'Read, Grep'],
  ['no setting of another one', 'metadata:\n  description: wrong\ndescription: right', 'right'],
])('reads %s', (_, head, description) => {
  const { fields, body } = parseFrontMatter(`---\n${head}\n---\n\nDo it.\n`);
  expect([fields.get('description'), body]).toEqual([description, 'Do it.']);
});

it('changes what it is told to, and leaves the rest as it was written', () => {
  // Plain objects inherit the name `constructor`, so a lookup in `changes` that did not ask for
  // own keys would take this line for a changed one.
  const document =
    '---\n# Mine\nname: Old\ndescription: >\n  Long\nconstructor: MIT\n---\nOld text';
  // The new `description` also replaces the indented line `Long`, while `tools`, which the head
  // lacks, goes to its end.
  const changes = { name: 'New', description: 'Ask "why": always', tools: 'Read, Grep' };
  const changed = changeFrontMatter(document, changes, 'New text');
  expect(changed).toBe(
    `---\n# Mine\nname: New\ndescription: 'Ask "why": always'\nconstructor: MIT\ntools: Read, Grep\n---\n\nNew text\n`,
  );
  const without = changeFrontMatter(changed, { description: '' }, 'New text');
  expect(parseFrontMatter(without).fields.has('description')).toBe(false);
});

it('writes switches, numbers and lists as such', () => {
  // Under names other than `name` and `description`, values like these are written without quotes,
  // so that YAML reads a boolean, a number and a list.
  const changes = { 'user-invocable': 'false', 'max-tokens': '64000', paths: '[src, "a: b"]' };
  // The document begins with the separator, so the first piece is empty and the second is the
  // head.
  const [, head = ''] = changeFrontMatter('', changes, 'x').split('---\n');
  expect(parse(head)).toEqual({
    'user-invocable': false,
    'max-tokens': 64000,
    paths: ['src', 'a: b'],
  });
});

it.each([
  `'a' and "b"`,
  `Checks "quick" drafts: the author's own`,
  '"quoted"',
  'x: y',
  '- not a list',
  '[not one]',
  'true',
  'off',
  '2026-03-30',
  '1e3',
  '+1',
  '0x1f',
  '=',
  '<<',
  'a # text',
  'a\\b',
])('reads back what it wrote, and so do other programs: %s', (value) => {
  const document = changeFrontMatter('', { description: value }, 'x');
  expect(parseFrontMatter(document).fields.get('description')).toBe(value);
  // `off` is a boolean in YAML 1.1 but a text in 1.2, so only a quoted value reads alike in both.
  for (const version of ['1.1', '1.2'] as const) {
    const [, head = ''] = document.split('---\n');
    expect(parse(head, { version })).toEqual({ description: value });
  }
});
