/*
 * Checks which words are marked between two lines, and how a hunk becomes numbered, paired and
 * folded rows. `marked` writes the ranges into the text as brackets, so both tests can compare
 * plain strings instead of offsets.
 */
import { expect, it } from 'vitest';
import { changedWords } from './changed-words.ts';
import { diffRows } from './diff-rows.ts';

/** A line with its marked parts in brackets. */
function marked(line: string, marks: readonly { start: number; end: number }[] = []) {
  // Goes from the last mark to the first: brackets shift only what comes after them, so the
  // offsets of earlier marks still hold.
  return marks.reduceRight(
    (text, { start, end }) =>
      `${text.slice(0, start)}[${text.slice(start, end)}]${text.slice(end)}`,
    line,
  );
}

it.each([
  [
    'one word',
    'const day = now;',
    'const day = then;',
    'const day = [now];',
    'const day = [then];',
  ],
  ['brackets stay together', 'at(zone());', 'at(a.b);', 'at([zone()]);', 'at([a.b]);'],
  ['only what is new', 'f(a)', 'f(a, b)', 'f(a)', 'f(a[, b])'],
  ['too little in common', 'throw error;', 'return (late ? next : day);', undefined, undefined],
])('marks what differs between two lines: %s', (_, deleted, added, old, now) => {
  const found = changedWords(deleted, added);
  // Lines with too little in common give no result, and `found &&` passes that on as the expected
  // undefined.
  expect(found && marked(deleted, found.marks.deleted)).toBe(old);
  expect(found && marked(added, found.marks.added)).toBe(now);
});

it('numbers the lines of a hunk, pairs those that changed, and folds what lies far from them', () => {
  // The stretch opens the hunk, so only its last 3 lines stay beside the change: 12 - 3 = 9 are
  // folded.
  const same = Array.from({ length: 12 }, (_, line) => ({
    type: 'context' as const,
    text: `same ${line}`,
  }));
  const { rows } = diffRows({
    header: '@@ -10,14 +20,15 @@ function',
    lines: [
      ...same,
      { type: 'del', text: 'return today();' },
      { type: 'add', text: 'const day = 1 + 1;' },
      { type: 'add', text: 'return tomorrow();' },
      { type: 'context', text: 'last' },
    ],
  });
  const shown = rows.map(({ type, number, text, marks, hidden }) =>
    [type, number, hidden ? hidden.length : marked(text, marks)].join(' '),
  );
  // Deleted lines count from 10 and the others from 20. After twelve shared lines, that makes 10 +
  // 12 = 22 and 20 + 12 = 32.
  expect(shown).toEqual([
    'hunk  @@ -10,14 +20,15 @@ function',
    'fold  9',
    'context 29 same 9',
    'context 30 same 10',
    'context 31 same 11',
    'del 22 return [today]();',
    'add 32 const day = 1 + 1;',
    'add 33 return [tomorrow]();',
    'context 34 last',
  ]);
});
