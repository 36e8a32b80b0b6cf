import { expect, it } from 'vitest';
import { changeFrontMatter, parseFrontMatter } from './index.ts';

it.each([
  ['a value in quotes', 'description: "Use when: asked"', 'Use when: asked'],
  ['a sign that is written with a backslash', 'description: "One\\ntwo."', 'One\ntwo.'],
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
  const document =
    '---\n# Mine\nname: Old\ndescription: >\n  Long\nconstructor: MIT\n---\nOld text';
  const changes = { name: 'New', description: 'Ask "why": always', tools: 'Read, Grep' };
  const changed = changeFrontMatter(document, changes, 'New text');
  expect(changed).toBe(
    `---\n# Mine\nname: New\ndescription: 'Ask "why": always'\nconstructor: MIT\ntools: Read, Grep\n---\n\nNew text\n`,
  );
  const without = changeFrontMatter(changed, { description: '' }, 'New text');
  expect(parseFrontMatter(without).fields.has('description')).toBe(false);
});

it.each([`'a' and "b"`, '"quoted"', 'x: y', '- not a list', '[not one]', 'true', '# text', 'a\\b'])(
  'reads back what it wrote: %s',
  (value) => {
    const document = changeFrontMatter('', { description: value }, 'x');
    expect(parseFrontMatter(document).fields.get('description')).toBe(value);
  },
);
