import {
  covers,
  type Here,
  inForce,
  isAlive,
  isInDoubt,
  isSame,
  latest,
  type Members,
  newest,
  type SharedRecord,
  seenIn,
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
}

export type Answer = 'approve' | 'reject';

export interface SettleOptions {
  /** Whether the newest of simultaneous changes to a member counts, without a question. */
  mayYield(member: string): boolean;
  /** The members that the user has to allow, of those that would change. */
  guarded(wanted: Members, now: Members | undefined): readonly string[];
  /** The user's earlier answer to exactly this question. */
  answerTo(question: Question): Answer | undefined;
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

/** The newest values of a record, for cases in which nobody has to choose. */
export const newestValues = ({ members }: SharedRecord): Members =>
  Object.fromEntries(
    Object.entries(members).flatMap(([name, versions]) => {
      const value = newest(versions)?.value;
      return value === undefined ? [] : [[name, value]];
    }),
  );

/** Members as they would stand on this device. */
type Next = Map<string, Here[string]>;

/**
 * Takes over what others have changed, where nobody has to choose. Answers the values that compete
 * with those of this device.
 */
function takeOver(
  next: Next,
  { members }: SharedRecord,
  here: Here | undefined,
  mayYield: SettleOptions['mayYield'],
): Members {
  const rivals: [string, Members[string]][] = [];
  for (const [name, versions] of Object.entries(members)) {
    const now = here?.[name];
    if (versions.every(({ dot }) => covers(now?.stands ?? {}, dot))) continue;
    const best = newest(versions);
    const isOne = versions.every(({ value }) => isSame(value, best?.value));
    if (isOne || mayYield(name)) {
      next.set(name, inForce(best?.value, seenIn(versions)));
      continue;
    }
    // Until somebody decides, each device keeps its own value. One that has none takes the newest.
    const own = now ?? inForce(best?.value, {});
    const others = versions.filter(({ value }) => !isSame(value, own.value));
    const equal = versions.filter((version) => !others.includes(version));
    if (!now || equal.length > 0) {
      next.set(name, inForce(own.value, latest(own.stands, seenIn(equal))));
    }
    const rival = newest(others);
    if (rival) rivals.push([name, rival.value ?? null]);
  }
  for (const name of next.keys()) if (!Object.hasOwn(members, name)) next.delete(name);
  return Object.fromEntries(rivals);
}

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
  { mayYield, guarded, answerTo }: SettleOptions,
): Settlement {
  if (!isAlive(record)) return { here: undefined, isChange: here !== undefined, questions: [] };
  const questions: Question[] = [];
  if (isInDoubt(record)) {
    const doubt: Question = { kind: 'conflict', values: here ? null : newestValues(record) };
    // Deleted here, changed elsewhere.
    if (!here) return keepAsIs(here, doubt);
    questions.push(doubt);
  }

  const next: Next = new Map(Object.entries(here ?? {}));
  const rivals = takeOver(next, record, here, mayYield);
  if (Object.keys(rivals).length > 0 && questions.length === 0) {
    questions.push({ kind: 'conflict', values: rivals });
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
