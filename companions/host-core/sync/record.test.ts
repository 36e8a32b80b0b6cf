import { expect, it } from 'vitest';
import {
  type Changes,
  deletedAt,
  first,
  hereFrom,
  inForce,
  join,
  note,
  replaceMembers,
  type SharedRecord,
  seenIn,
  valuesOf,
} from './record.ts';
import { wantedOf } from './settle.ts';

/** The changes of a program that runs on one of the devices. */
function changesOn(device: string): Changes {
  let runs = 0;
  let count = 0;
  return {
    next: () => [`${device}${runs}`, ++count],
    begin() {
      runs += 1;
      count = 0;
    },
    now: () => 0,
  };
}

/** Without those that somebody has deleted. */
const textsOf = (record: SharedRecord) =>
  wantedOf(record, record.members.text ?? [])
    .map(({ value }) => value)
    .sort();

/** All texts that are left once somebody who has only this one before them has changed it. */
function leftBy(record: SharedRecord, text: string, found: string | undefined): unknown[] {
  const version = record.members.text?.find(({ value }) => value === text);
  const here = { text: inForce(text, seenIn(version ? [version] : [])) };
  const members = found === undefined ? undefined : { text: found };
  return textsOf(note({ record, here }, members, changesOn('d'), () => false).record);
}

it.each([undefined, 'new'])(
  'replaces only the text of a conflict that stood there, by %s',
  (found) => {
    const kept = found === undefined ? [] : [found];
    const both = join(
      first({ text: 'one' }, changesOn('a')),
      first({ text: 'two' }, changesOn('b')),
    );
    // Somebody who has neither of them deletes the thing, and so tells both again.
    const told = deletedAt(both, {}, changesOn('c'));
    expect(leftBy(told, 'one', found)).toEqual([...kept, 'two']);
    expect(leftBy(told, 'two', found)).toEqual([...kept, 'one']);

    // Somebody makes another one while the first is away.
    const changes = changesOn('a');
    const record = first({ text: 'one' }, changes);
    const added = note({ record, here: undefined }, { text: 'two' }, changes, () => false).record;
    expect(leftBy(added, 'two', found)).toEqual([...kept, 'one']);
  },
);

it('takes nothing for a change made here that had come, and was just being written', () => {
  const changes = changesOn('a');
  const old = first({ text: 'old', notes: 'old' }, changes);
  const here = hereFrom(old, { text: 'old', notes: 'old' });
  const come = new Map([
    ['text', 'new'],
    ['more', 'new'],
    ['notes', undefined],
  ]);
  const record = replaceMembers(old, come, changes);
  const found = { text: 'new', more: 'new' };
  const noted = note({ record, here }, found, changesOn('b'), () => false);
  expect(noted.record).toEqual(record);
  expect(valuesOf(noted.here)).toEqual(found);
});
