import { isDeepStrictEqual } from 'node:util';
import type { Json } from '#shared/values';

/** The highest count that is known of each run of the program. */
export type Clock = Readonly<Record<string, number>>;

/** Names one change for ever: the run of the program that made it, and its count there. */
export type Dot = readonly [run: string, count: number];

export interface Version {
  dot: Dot;
  /** The changes that this one replaces. */
  past: Clock;
  /** Absent for a member that was taken away. */
  value?: Json;
  /** When it was made. Only chooses between simultaneous changes of little weight. */
  at: number;
}

/** A thing that several devices share, with all that is to be known of its history. */
export interface SharedRecord {
  /**
   * The changes that the last deletion saw. Kept for ever, so that no device brings the thing back.
   */
  gone: Clock;
  /** Deletions that are over, since the thing was made anew. */
  floor: Clock;
  /** The versions of each member that nothing has replaced yet. There are several after a conflict. */
  members: Readonly<Record<string, readonly Version[]>>;
}

export type Members = Record<string, Json>;

/** The value in force on this device, and the changes that it stands for. */
export interface InForce {
  value?: Json;
  stands: Clock;
}
export type Here = Record<string, InForce>;

/** Makes the names of changes. Whoever knows one is taken to know all before it in its run. */
export interface Changes {
  next(): Dot;
  /** Goes on in another run. */
  begin(): void;
  now(): number;
}

export const NEVER: SharedRecord = { gone: {}, floor: {}, members: {} };

export const covers = (clock: Clock, [run, count]: Dot): boolean => (clock[run] ?? 0) >= count;

export const isWithin = (clock: Clock, other: Clock) =>
  Object.entries(clock).every((dot) => covers(other, dot));

export function latest(...clocks: readonly Clock[]): Clock {
  const all: Record<string, number> = {};
  for (const clock of clocks) {
    for (const run in clock) all[run] = Math.max(all[run] ?? 0, clock[run] ?? 0);
  }
  return all;
}

/** All that somebody has seen who knows these versions. */
export const seenIn = (versions: readonly Version[]): Clock =>
  latest(...versions.flatMap(({ dot: [run, count], past }) => [past, { [run]: count }]));

/** All that somebody has seen who knows this record. */
export const seenOf = ({ gone, floor, members }: SharedRecord): Clock =>
  latest(gone, floor, seenIn(Object.values(members).flat()));

export const isAlive = ({ members }: SharedRecord): boolean => Object.keys(members).length > 0;

/**
 * Whether the thing was deleted on one device and changed on another, and nobody has decided yet.
 */
export const isInDoubt = (record: SharedRecord): boolean =>
  isAlive(record) && !isWithin(record.gone, record.floor);

const byDot = ({ dot: [a, x] }: Version, { dot: [b, y] }: Version) =>
  a < b ? -1 : a > b ? 1 : x - y;

/** Both histories in one. Neither the order counts nor how often something comes. */
export function join(one: SharedRecord, other: SharedRecord): SharedRecord {
  const gone = latest(one.gone, other.gone);
  const floor = latest(one.floor, other.floor);
  const names = new Set([...Object.keys(one.members), ...Object.keys(other.members)]);
  let lives = false;
  const members = [...names].sort().flatMap((name) => {
    const all = new Map<string, Version>();
    for (const version of [...(one.members[name] ?? []), ...(other.members[name] ?? [])]) {
      all.set(version.dot.join(), version);
    }
    const known = [...all.values()];
    const left = known.filter(
      ({ dot }) => !covers(floor, dot) && !known.some(({ past }) => covers(past, dot)),
    );
    lives ||= left.some(({ dot }) => !covers(gone, dot));
    return left.length > 0 ? [[name, left.sort(byDot)] as const] : [];
  });
  return { gone, floor, members: lives ? Object.fromEntries(members) : {} };
}

/** Whether two values say the same, whatever the order of their members. */
export const isSame = (one: Json | undefined, other: Json | undefined): boolean =>
  one === other || isDeepStrictEqual(one, other);

/** The newest of them, by the clocks of those who made them. The same one on every device. */
export function newest(versions: readonly Version[]): Version | undefined {
  return versions.reduce<Version | undefined>(
    (best, version) =>
      !best || version.at > best.at || (version.at === best.at && byDot(version, best) > 0)
        ? version
        : best,
    undefined,
  );
}

/**
 * Names a change of a member. Other versions that it leaves alone must be of other runs: whoever
 * deletes or replaces it would take them away unseen.
 */
function nextBeside(others: readonly Version[], past: Clock, changes: Changes): Dot {
  const next = changes.next();
  const isSafe = others.every(({ dot }) => dot[0] !== next[0] || covers(past, dot));
  if (isSafe) return next;
  changes.begin();
  return changes.next();
}

function version(
  value: Json | undefined,
  past: Clock,
  changes: Changes,
  others: readonly Version[] = [],
): Version {
  const made = { dot: nextBeside(others, past, changes), past, at: changes.now() };
  return value === undefined ? made : { ...made, value };
}

/** Whether somebody had this version of a member before them who makes a new one. */
export type IsReplaced = (name: string, version: Version) => boolean;

/** New versions of members. They replace those that somebody had before them, which may be all. */
export function replaceMembers(
  record: SharedRecord,
  values: ReadonlyMap<string, Json | undefined>,
  changes: Changes,
  isReplaced: IsReplaced = () => true,
): SharedRecord {
  const members = [...values].map(([name, value]) => {
    const all = record.members[name] ?? [];
    const replaced = all.filter((known) => isReplaced(name, known));
    return [name, [version(value, seenIn(replaced), changes, all)]];
  });
  return join(record, { ...NEVER, members: Object.fromEntries(members) });
}

/** The thing as somebody makes it anew, or keeps it against a deletion. */
export function revive(
  record: SharedRecord,
  members: Members,
  changes: Changes,
  isReplaced?: IsReplaced,
): SharedRecord {
  const { gone } = record;
  const names = new Set([...Object.keys(record.members), ...Object.keys(members)]);
  const values = new Map([...names].map((name) => [name, members[name]]));
  return join(replaceMembers(record, values, changes, isReplaced), { ...NEVER, floor: gone });
}

/** The beginning of a history. */
export function first(members: Members, changes: Changes): SharedRecord {
  const names = Object.keys(members).sort();
  const versions = names.map((name) => [name, [version(members[name], {}, changes)]]);
  return { ...NEVER, members: Object.fromEntries(versions) };
}

export const deleted = (record: SharedRecord): SharedRecord =>
  join(record, { ...NEVER, gone: seenOf(record) });

/**
 * The thing as somebody deletes it who has these values before them. What others want it to say is
 * told again, since the deletion has not seen it: the thing is in doubt then.
 */
export function deletedAt(record: SharedRecord, here: Here, changes: Changes): SharedRecord {
  const members = Object.entries(record.members).flatMap(([name, versions]) => {
    const seen = latest(record.gone, here[name]?.stands ?? {});
    const again: Version[] = [];
    for (const other of versions) {
      if (covers(seen, other.dot)) continue;
      const past = seenIn([other]);
      again.push({ ...other, dot: nextBeside(again, past, changes), past });
    }
    return again.length > 0 ? [[name, again] as const] : [];
  });
  return join(record, { ...NEVER, gone: seenOf(record), members: Object.fromEntries(members) });
}

export interface Noted {
  record: SharedRecord;
  here: Here | undefined;
}

/** Adds the user's changes to a thing here to its history. */
export function note(
  { record, here }: Noted,
  found: Members | undefined,
  changes: Changes,
  mayYield: (member: string) => boolean,
): Noted {
  if (!found)
    return here ? { record: deletedAt(record, here, changes), here: undefined } : { record, here };
  if (!here && !isAlive(record)) {
    const made = revive(record, found, changes);
    return { record: made, here: hereFrom(made, found) };
  }
  const names = new Set([...Object.keys(here ?? {}), ...Object.keys(found)]);
  const isKept = (name: string) => here?.[name] && isSame(here[name].value, found[name]);
  if (here && [...names].every(isKept)) return { record, here };
  const next: [string, InForce][] = [];
  const made: [string, Version[]][] = [];
  for (const name of names) {
    const before = here?.[name];
    const value = found[name];
    // A deletion has forgotten the members of what is changed here: all of them are told again.
    if (before && isAlive(record) && isSame(before.value, value)) {
      next.push([name, before]);
      continue;
    }
    const others = record.members[name] ?? [];
    // Two devices set it up alike before they knew of each other, or what is shared counts.
    const equal = others.filter((other) => isSame(other.value, value));
    // The program was ended after it had written what came. A member without a value is told again.
    const hasCome = equal.length === others.length && (!before || before.value !== undefined);
    if (equal.length > 0 && (!here || hasCome)) {
      next.push([name, inForce(value, latest(before?.stands ?? {}, seenIn(equal)))]);
    } else if (!here && others.length > 0 && mayYield(name)) {
      next.push([name, inForce(value, {})]);
    } else {
      const own = version(value, before?.stands ?? {}, changes, others);
      made.push([name, [own]]);
      next.push([name, inForce(value, seenIn([own]))]);
    }
  }
  return {
    record: join(record, { ...NEVER, members: Object.fromEntries(made) }),
    here: Object.fromEntries(next),
  };
}

export const inForce = (value: Json | undefined, stands: Clock): InForce =>
  value === undefined ? { stands } : { value, stands };

/** All that is known of the record is in force here. */
export function hereFrom(record: SharedRecord, members: Members): Here {
  return Object.fromEntries(
    Object.entries(record.members).map(([name, versions]) => [
      name,
      inForce(members[name], seenIn(versions)),
    ]),
  );
}

/** The values that are in force. */
export const valuesOf = (here: Here | undefined): Members | undefined =>
  here &&
  Object.fromEntries(
    Object.entries(here).flatMap(([name, { value }]) =>
      value === undefined ? [] : [[name, value]],
    ),
  );
