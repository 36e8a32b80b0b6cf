/*
 * Checks what `sidesOf` shows when only one side is there: a line for each member that says
 * something, and null for the side that is missing.
 */
import { expect, it } from 'vitest';
import { sidesOf } from './sides.ts';

it('shows all that is remembered to somebody who decides whether it stays', () => {
  const memory = {
    'entry:a': { title: 'Tide', content: 'Mind the tide.', place: 0 },
    'entry:b': { title: '', content: 'Mind the gap.', place: 1 },
    'entry:~order': { title: '', content: '', order: ['a', 'b'] },
  };
  // Without `order` and its empty parts, the third entry gives no line.
  const here = 'title: Tide, content: Mind the tide.\ncontent: Mind the gap.';
  expect(sidesOf(memory, null)).toEqual({ here, there: null });
  expect(sidesOf(undefined, { text: 'Write.', enabled: true })).toEqual({
    here: null,
    there: 'Write.',
  });
});
