/*
 * Checks that states keep their order of writing: the second head, written at 1100 after one at
 * 1900, gets the time 1901 and so still sorts last.
 */
import { expect, it } from 'vitest';
import { type Head, mergeHeads, nextHead } from './heads.ts';

const writeAt = (now: number, name: string, read: Head) => {
  const nothing = { records: 0, added: new Map(), folded: new Set<string>() };
  return nextHead(read, { name, device: 'one', now, ...nothing });
};

it('has the state last that was written last, also when the clock has gone back', () => {
  const first = writeAt(1900, 'first', mergeHeads(new Map()));
  const heads = new Map([['first', first]]);
  heads.set('again', writeAt(1100, 'again', mergeHeads(heads)));
  expect(mergeHeads(heads).revisions.map(({ name }) => name)).toEqual(['first', 'again']);
});
