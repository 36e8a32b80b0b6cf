import {
  covers,
  type Here,
  type InForce,
  inForce,
  isAlive,
  isInDoubt,
  isSame,
  latest,
  type Members,
  newest,
  type SharedRecord,
  seenIn,
  type Version,
  valuesOf,
} from './record.ts';

/**
 * A question to the user that must be answered before a change from elsewhere takes effect here.
 */
export interface Question {
  /** "conflict": two devices want different things. "guarded": it could do harm. */
  kind: 'conflict' | 'guarded';
  /** The values that would come into force; nothing for a deletion. */
  values: Members | null;
  /** In a conflict, what they compete with: it need not be in force here yet. */
  mine?: Members;
}

export type Answer = 'approve' | 'reject';

export interface SettleOptions {
  /** Whether the newest of simultaneous changes to a member counts, without a question. */
  mayYield(member: string): boolean;
  /** The members that the user has to allow, of those that would change. */
  guarded(wanted: Members, now: Members | undefined): readonly string[];
  /** The user's earlier answer to exactly this question. */
  answerTo(question: Question): Answer | undefined;
  /** Members that are here but can't be compared: each side keeps its own. */
  withheld?: Readonly<Record<string, unknown>> | undefined;
  /**
   * The thing was never here, or the user has gone back to a time without it. Whether it goes
   * elsewhere, too, is decided there.
   */
  isLeftToOthers?: boolean | undefined;
}

export interface Settlement {
  /**
   * The state to put in force here, and the changes that it stands for; nothing for a thing that is
   * not here.
   */
  here: Here | undefined;
  /** Whether that differs from what is in force now. */
  isChange: boolean;
  questions: Question[];
}

const keepAsIs = (here: Here | undefined, ...questions: Question[]): Settlement => ({
  here,
  isChange: false,
  questions,
});

/** The versions of a member that are still wanted: those that a deletion has not seen, if there are any. */
export function wantedOf({ gone }: SharedRecord, versions: readonly Version[]): readonly Version[] {
  const left = versions.filter(({ dot }) => !covers(gone, dot));
  return left.length > 0 ? left : versions;
}

/** The newest values of a record, for cases in which nobody has to choose. */
export const newestValues = (record: SharedRecord): Members =>
  Object.fromEntries(
    Object.entries(record.members).flatMap(([name, versions]) => {
      const value = newest(wantedOf(record, versions))?.value;
      return value === undefined ? [] : [[name, value]];
    }),
  );

/**
 * The value that this device stands for among several. Until somebody decides, each keeps its own. One
 * that has none, or one that was replaced, takes the newest.
 */
export const sideOf = (now: InForce | undefined, versions: readonly Version[]): InForce =>
  now && versions.some(({ dot, value }) => covers(now.stands, dot) || isSame(value, now.value))
    ? now
    : inForce(newest(versions)?.value, {});

/** Members as they would stand on this device. */
type Next = Map<string, Here[string]>;

/**
 * Takes over what others have changed, where nobody has to choose. Answers the values that compete.
 */
function takeOver(
  next: Next,
  record: SharedRecord,
  here: Here | undefined,
  { mayYield, withheld = {} }: SettleOptions,
): { mine: Members; theirs: Members } {
  const rivals: [name: string, mine: Members[string], theirs: Members[string]][] = [];
  for (const [name, all] of Object.entries(record.members)) {
    if (Object.hasOwn(withheld, name)) continue;
    const now = here?.[name];
    if (all.every(({ dot }) => covers(now?.stands ?? {}, dot))) continue;
    const versions = wantedOf(record, all);
    const best = newest(versions);
    const isOne = versions.every(({ value }) => isSame(value, best?.value));
    if (isOne || mayYield(name)) {
      next.set(name, inForce(best?.value, seenIn(all)));
      continue;
    }
    const own = sideOf(now, versions);
    const others = versions.filter(({ value }) => !isSame(value, own.value));
    const equal = versions.filter((version) => !others.includes(version));
    if (own !== now || equal.length > 0) {
      next.set(name, inForce(own.value, latest(own.stands, seenIn(equal))));
    }
    const rival = newest(others);
    if (rival) rivals.push([name, own.value ?? null, rival.value ?? null]);
  }
  for (const name of next.keys()) if (!Object.hasOwn(record.members, name)) next.delete(name);
  return {
    mine: Object.fromEntries(rivals.map(([name, mine]) => [name, mine])),
    theirs: Object.fromEntries(rivals.map(([name, , theirs]) => [name, theirs])),
  };
}

/** Whether something stands here that no deletion has seen. */
const isAnyLeft = ({ gone, members }: SharedRecord, next: Next): boolean =>
  [...next].some(([name, { stands }]) =>
    members[name]?.some(({ dot }) => covers(stands, dot) && !covers(gone, dot)),
  );

/**
 * Leaves members as they are here until the user has allowed them, and for good once they were
 * refused.
 */
function holdBack(
  next: Next,
  names: readonly string[],
  here: Here | undefined,
  answer: Answer | undefined,
): void {
  for (const name of names) {
    const before = here?.[name];
    const stands = answer ? (next.get(name)?.stands ?? {}) : (before?.stands ?? {});
    if (before || answer) next.set(name, inForce(before?.value, stands));
    else next.delete(name);
  }
}

/** Says what of a record takes effect on this device, and what has to wait for the user. */
export function settle(
  record: SharedRecord,
  here: Here | undefined,
  options: SettleOptions,
): Settlement {
  const { guarded, answerTo, isLeftToOthers } = options;
  if (!isAlive(record)) return { here: undefined, isChange: here !== undefined, questions: [] };
  const next: Next = new Map(Object.entries(here ?? {}));
  const { mine, theirs } = takeOver(next, record, here, options);
  const questions: Question[] = [];
  if (isInDoubt(record)) {
    if (isLeftToOthers) return { here: undefined, isChange: here !== undefined, questions: [] };
    // Deleted here, changed elsewhere.
    if (!here || !isAnyLeft(record, next)) {
      const changed: Question = { kind: 'conflict', values: newestValues(record) };
      return { here: undefined, isChange: here !== undefined, questions: [changed] };
    }
    questions.push({ kind: 'conflict', values: null });
  } else if (Object.keys(theirs).length > 0) {
    questions.push({ kind: 'conflict', values: theirs, mine });
  }

  const now = valuesOf(here);
  const wanted = valuesOf(Object.fromEntries(next)) ?? {};
  const names = new Set([...Object.keys(wanted), ...Object.keys(now ?? {})]);
  const changed = [...names].filter((name) => !isSame(wanted[name], now?.[name]));
  const held =
    changed.length > 0 ? guarded(wanted, now).filter((name) => changed.includes(name)) : [];
  const settled = (kept: readonly string[] = []): Settlement => ({
    here: Object.fromEntries(next),
    isChange: !here || changed.some((name) => !kept.includes(name)),
    questions,
  });
  if (held.length === 0) return settled();

  const values = here ? held.map((name) => [name, wanted[name] ?? null]) : Object.entries(wanted);
  const question: Question = { kind: 'guarded', values: Object.fromEntries(values) };
  const answer = answerTo(question);
  if (answer === 'approve') return settled();
  // Of something new, no part makes sense without the others.
  if (!here) return keepAsIs(here, ...(answer ? [] : [question]));
  holdBack(next, held, here, answer);
  if (!answer) questions.push(question);
  return settled(held);
}
