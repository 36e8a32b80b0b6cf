/*
 * Checks `editHunks` by writing each hunk as one string, so that the kind and order of its lines
 * are compared together.
 */
import { expect, it } from 'vitest';
import { editHunks } from './edit-hunks.ts';

const block = (search: string, replace: string) =>
  `<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE`;

it('shows what an edit takes and puts between the lines that only name the place', () => {
  const marks = { add: '+', del: '-', context: ' ' };
  const shown = (ops: unknown) =>
    editHunks(ops)?.map(({ lines }) => lines.map(({ type, text }) => marks[type] + text).join());
  expect(shown(block('a\nb\nc', 'a\nB\nc'))).toEqual([' a,-b,+B, c']);
  // The common head takes both lines first, so the third `a` counts as added at the end.
  expect(shown(block('a\na', 'a\na\na'))).toEqual([' a, a,+a']);
  expect(shown(`${block('a', 'b')}\n${block('x\ny', 'x')}`)).toEqual(['-a,+b', ' x,-y']);
  expect(shown('no blocks at all')).toBeUndefined();
});
