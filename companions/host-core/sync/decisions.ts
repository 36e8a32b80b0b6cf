import {
  type Changes,
  type Clock,
  covers,
  deleted,
  deletedAt,
  type Here,
  type IsReplaced,
  isAlive,
  isInDoubt,
  isSame,
  isWithin,
  join,
  type Members,
  NEVER,
  newest,
  replaceMembers,
  revive,
  type SharedRecord,
  seenIn,
  seenOf,
  type Version,
  valuesOf,
} from './record.ts';
import { type Answer, newestValues, sideOf } from './settle.ts';

/** Stands for those versions that say the same as these values. */
const standingFor = ({ members }: SharedRecord, values: Members): Here =>
  Object.fromEntries(
    Object.entries(members).map(([name, versions]) => {
      const equal = versions.filter(({ value }) => isSame(value, values[name]));
      return [name, { stands: seenIn(equal) }];
    }),
  );

/**
 * The record with a change that replaces the two sides that the user has seen. What a third device
 * wants is asked about next.
 */
export function decided(
  record: SharedRecord,
  here: Here | undefined,
  answer: Answer,
  changes: Changes,
): SharedRecord {
  const mine = valuesOf(here);
  const isMine: IsReplaced = (name, { dot }) => covers(here?.[name]?.stands ?? {}, dot);
  if (isInDoubt(record)) {
    const best = newestValues(record);
    if (answer === 'approve' ? here : !here) {
      return deletedAt(record, here ?? standingFor(record, best), changes);
    }
    if (!here) {
      return revive(record, best, changes, (name, { value }) => isSame(value, best[name]));
    }
    const members = Object.entries(record.members).flatMap(([name, versions]) => {
      const isOne = versions.every(({ value }) => isSame(value, best[name]));
      const value = isOne ? best[name] : mine?.[name];
      return value === undefined ? [] : [[name, value] as const];
    });
    const kept = Object.fromEntries(members);
    return revive(
      record,
      kept,
      changes,
      (name, known) => isMine(name, known) || isSame(known.value, kept[name]),
    );
  }
  const sides = new Map(
    Object.entries(record.members).flatMap(([name, versions]) => {
      const { value: own } = sideOf(here?.[name], versions);
      const others = versions.filter(({ value }) => !isSame(value, own));
      return others.length > 0 ? [[name, { own, other: newest(others)?.value }] as const] : [];
    }),
  );
  const chosen = [...sides].map(
    ([name, { own, other }]) => [name, answer === 'approve' ? other : own] as const,
  );
  return replaceMembers(record, new Map(chosen), changes, (name, known) => {
    const { own, other } = sides.get(name) ?? {};
    return isMine(name, known) || isSame(known.value, own) || isSame(known.value, other);
  });
}

/**
 * Whether the record says just what is in force here, and nobody anything else. The same may read
 * differently once it is here, such as a list in another order; only a refusal keeps something else.
 */
function isAllHere(
  { members, gone, floor }: SharedRecord,
  here: Here | undefined,
  { hasRefused, withheld }: Pick<RestoredOptions, 'hasRefused' | 'withheld'>,
): boolean {
  const isHere = ([name, versions]: [string, readonly Version[]]): boolean =>
    Object.hasOwn(withheld, name) ||
    // All parts of a thing may be deleted, and the thing itself not: then nothing is here.
    (here === undefined
      ? versions.every(({ value }) => value === undefined)
      : versions.every(({ dot }) => covers(here[name]?.stands ?? {}, dot)) &&
        (!hasRefused || isSame(newest(versions)?.value, here[name]?.value)));
  return isWithin(gone, floor) && Object.entries(members).every(isHere);
}

export interface Restored {
  record: SharedRecord;
  /**
   * It goes from this device, which had seen these changes. Others keep it until somebody agrees there.
   */
  withdrawn?: Clock;
}

export interface RestoredOptions {
  /** Given for a thing that went from here when the user went back before, or that only others had. */
  withdrawn: Clock | undefined;
  /** The user has not allowed a part of it here. */
  hasRefused: boolean;
  /** It was deleted for all, and is there only since the user went back. */
  isBroughtBack: boolean;
  /** Members that are here but can't be compared: they stay as they are. */
  withheld: Readonly<Record<string, unknown>>;
}

/**
 * Brings back an older state of a thing, as a change of today. Nothing where others want something
 * that this device has not: going back replaces what stood here.
 */
export function restored(
  record: SharedRecord,
  here: Here | undefined,
  old: SharedRecord,
  changes: Changes,
  options: RestoredOptions,
): Restored | undefined {
  const { withdrawn, isBroughtBack, withheld } = options;
  const members = newestValues(old);
  if (!isAlive(record)) {
    return isAlive(old) ? { record: revive(record, members, changes) } : undefined;
  }
  if (isBroughtBack && !isAlive(old)) return { record: deleted(record) };
  if (withdrawn && !here && isAlive(old)) {
    const isReplaced: IsReplaced = (name, { dot, value }) =>
      covers(withdrawn, dot) || isSame(value, members[name]);
    return { record: revive(record, members, changes, isReplaced) };
  }
  if (!isAllHere(record, here, options)) return undefined;
  if (!here && !isAlive(old)) return undefined;
  const names = new Set([...Object.keys(record.members), ...Object.keys(members)]);
  if (!isAlive(old)) {
    // What this deletion has not seen leaves the thing in doubt for all others.
    const again = new Map([...names].map((name) => [name, here?.[name]?.value]));
    const kept = join(replaceMembers(record, again, changes), {
      ...NEVER,
      gone: deleted(record).gone,
    });
    return { record: kept, withdrawn: seenOf(kept) };
  }
  const changed = [...names].filter(
    (name) => !Object.hasOwn(withheld, name) && !isSame(here?.[name]?.value, members[name]),
  );
  if (changed.length === 0) return undefined;
  return {
    record: replaceMembers(record, new Map(changed.map((name) => [name, members[name]])), changes),
  };
}
