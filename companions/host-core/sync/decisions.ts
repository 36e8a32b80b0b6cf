import {
  type Changes,
  deleted,
  type Here,
  isAlive,
  isInDoubt,
  isSame,
  newest,
  replaceMembers,
  revive,
  type SharedRecord,
  valuesOf,
} from './record.ts';
import { type Answer, newestValues } from './settle.ts';

/** The record with a change that replaces all sides of its conflict. */
export function decided(
  record: SharedRecord,
  here: Here | undefined,
  answer: Answer,
  changes: Changes,
): SharedRecord {
  const mine = valuesOf(here);
  if (isInDoubt(record)) {
    if (answer === 'approve' ? here : !here) return deleted(record);
    const members = Object.entries(record.members).flatMap(([name, versions]) => {
      const best = newest(versions)?.value;
      const isOne = versions.every(({ value }) => isSame(value, best));
      const value = mine && !isOne ? mine[name] : best;
      return value === undefined ? [] : [[name, value] as const];
    });
    return revive(record, Object.fromEntries(members), changes);
  }
  const rivals = Object.entries(record.members).flatMap(([name, versions]) => {
    const others = versions.filter(({ value }) => !isSame(value, mine?.[name]));
    const isOne = versions.every(({ value }) => isSame(value, versions[0]?.value));
    const value = answer === 'approve' ? newest(others)?.value : mine?.[name];
    return isOne ? [] : [[name, value] as const];
  });
  return replaceMembers(record, new Map(rivals), changes);
}

/** Brings back an older state of a record, as a change of today. */
export function restored(record: SharedRecord, old: SharedRecord, changes: Changes): SharedRecord {
  if (!isAlive(old)) return isAlive(record) ? deleted(record) : record;
  const members = newestValues(old);
  if (!isAlive(record)) return revive(record, members, changes);
  const names = new Set([...Object.keys(record.members), ...Object.keys(members)]);
  const changed = [...names].filter((name) => {
    const versions = record.members[name] ?? [];
    return !versions.length || versions.some(({ value }) => !isSame(value, members[name]));
  });
  if (changed.length === 0) return record;
  return replaceMembers(record, new Map(changed.map((name) => [name, members[name]])), changes);
}

/** Returns, for everybody, to the state in force here, after a restored one was not allowed. */
export function takenBack(
  record: SharedRecord,
  here: Here | undefined,
  changes: Changes,
): SharedRecord {
  if (!here) return deleted(record);
  const names = Object.keys(record.members);
  return replaceMembers(record, new Map(names.map((name) => [name, here[name]?.value])), changes);
}
