/*
 * Turns the history of a record into compact JSON text and back. `writeRecord` packs each version
 * into an array and leaves out empty parts; `readRecord` and `receivedRecord` both end in
 * `recordOf`, which puts the empty parts back. Only `receivedRecord` checks the shape before that.
 */
import { type Json, record as objectOf } from '#shared/values';
import type { Clock, SharedRecord, Version } from './record.ts';

/**
 * Four places without a value are not the same as a fifth that holds null: null is kept as a
 * value.
 */
type Entry = [run: string, count: number, at: number, past: Clock, value?: Json];

interface Stored {
  gone?: Clock;
  floor?: Clock;
  members?: Record<string, Entry[]>;
}

const RUN = /^[a-z2-7]{10}$/;

/** The same entries in the order of their names. */
export function sorted<Value>(
  entries: Readonly<Record<string, Value>>,
): Readonly<Record<string, Value>> {
  const names = Object.keys(entries);
  // Nearly all are in order already, and there are many.
  if (names.every((name, index) => index === 0 || String(names[index - 1]) < name)) return entries;
  // Compares by code units, not by the language of the device, so that the order is the same
  // everywhere.
  return Object.fromEntries(Object.entries(entries).sort(([a], [b]) => (a < b ? -1 : 1)));
}

const isEmpty = (entries: object) => Object.keys(entries).length === 0;

/** The one text of a record: equal histories have equal texts, on every device. */
export function writeRecord({ gone, floor, members }: SharedRecord): string {
  // A record with nothing in it becomes `{}`. The order of the three parts is fixed here.
  const stored: Stored = {
    ...(!isEmpty(gone) && { gone: sorted(gone) }),
    ...(!isEmpty(floor) && { floor: sorted(floor) }),
    ...(!isEmpty(members) && {
      members: Object.fromEntries(
        Object.entries(sorted(members)).map(([name, versions]) => [
          name,
          versions.map(({ dot: [run, count], at, past, value }): Entry => {
            // The order of runs in a clock would change the text, too. The versions themselves
            // stay in the order given.
            const pasts = sorted(past);
            return value === undefined ? [run, count, at, pasts] : [run, count, at, pasts, value];
          }),
        ]),
      ),
    }),
  };
  return JSON.stringify(stored);
}

function versionOf([run, count, at, past, value]: Entry): Version {
  const version: Version = { dot: [run, count], past, at };
  if (value !== undefined) version.value = value;
  return version;
}

const recordOf = ({ gone = {}, floor = {}, members = {} }: Stored): SharedRecord => ({
  gone,
  floor,
  members: Object.fromEntries(
    Object.entries(members).map(([name, entries]) => [name, entries.map(versionOf)]),
  ),
});

/**
 * Checks no shape, and throws where the text is not JSON.
 */
export const readRecord = (text: string): SharedRecord => recordOf(JSON.parse(text));

const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;

const isClock = (value: unknown): value is Clock =>
  value === undefined ||
  Object.entries(objectOf(value) ?? { '': '' }).every(
    ([run, count]) => RUN.test(run) && isCount(count),
  );

/**
 * `isClock` lets undefined pass, since `gone` and `floor` may be left out; `past` may not, so it
 * is asked for separately.
 */
const isEntry = (value: unknown): value is Entry =>
  Array.isArray(value) &&
  RUN.test(String(value[0])) &&
  isCount(value[1]) &&
  isCount(value[2]) &&
  value[3] !== undefined &&
  isClock(value[3]);

/** A record as another device has sent it; nothing for what is none. */
export function receivedRecord(value: unknown): SharedRecord | undefined {
  const given = objectOf(value);
  const { members = {} } = given ?? {};
  const lists = objectOf(members);
  if (!given || !isClock(given.gone) || !isClock(given.floor) || !lists) return undefined;
  // Assigning to `__proto__` sets a prototype, not a member. One bad entry refuses the whole
  // record.
  const isSound = Object.entries(lists).every(
    ([name, entries]) => name !== '__proto__' && Array.isArray(entries) && entries.every(isEntry),
  );
  return isSound ? recordOf(given) : undefined;
}
