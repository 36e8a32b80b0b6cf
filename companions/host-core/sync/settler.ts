import { isDeepStrictEqual } from 'node:util';
import type { Database } from 'better-sqlite3';
import { messageOf, stableCode } from '#shared/errors';
import type { ConfigSyncApproval, ConfigSyncCategory } from '#shared/host';
import { legible } from '#shared/legible';
import { approvalsOf, digestOf, isBehind, MAX_LABEL } from './approvals.ts';
import { decided } from './decisions.ts';
import { SyncError } from './failure.ts';
import type { Ledger } from './ledger.ts';
import {
  type Changes,
  type Here,
  inForce,
  isAlive,
  isInDoubt,
  isSame,
  join,
  type Members,
  revive,
  type SharedRecord,
  valuesOf,
} from './record.ts';
import {
  type Asked,
  type OpenQuestion,
  parseAsked,
  parseHere,
  type Row,
  textOfAsked,
  textOfHere,
} from './rows.ts';
import { type Answer, type Question, type SettleOptions, settle } from './settle.ts';
import { sidesOf } from './sides.ts';
import { inSlices } from './slices.ts';
import { readRecord, sorted, writeRecord } from './stored-record.ts';
import type { AllThings, Standing, Things } from './things/things.ts';

export interface SettlerOptions {
  database: Database;
  ledger: Ledger;
  things: AllThings;
  changes: Changes;
}

/** Stands for a secret, which is sealed in its record. */
const HIDDEN = '••••••••';

/** Answers to older questions about the same thing are forgotten. */
const MAX_ANSWERS = 20;

/**
 * Puts in force on this device what its records say, and asks the user first where that could do
 * harm.
 */
export class Settler {
  /** Records put in force since the last look: keys by category. */
  readonly arrived = new Map<ConfigSyncCategory, string[]>();

  readonly #database: Database;
  readonly #ledger: Ledger;
  readonly #things: AllThings;
  readonly #changes: Changes;
  /** Whether secrets travel; else the user enters them on each device. */
  #sharesSecrets = false;

  constructor({ database, ledger, things, changes }: SettlerOptions) {
    this.#database = database;
    this.#ledger = ledger;
    this.#things = things;
    this.#changes = changes;
  }

  /** Puts in force what needs no question, and says what failed by itself. */
  async settle(categories: readonly ConfigSyncCategory[]): Promise<void> {
    this.#sharesSecrets = categories.includes('credentials');
    // What open questions are about may be gone by now.
    for (const key of this.#ledger.questions.keys()) this.#ledger.unsettled.add(key);
    const byCategory = new Map<ConfigSyncCategory, string[]>();
    await inSlices(this.#database, [...this.#ledger.unsettled].sort(), (key) => {
      const category = this.#ledger.categoryOf(key);
      if (category && categories.includes(category)) add(byCategory, category, key);
    });
    // Categories that others need come first.
    for (const category of categories) {
      const keys = byCategory.get(category) ?? [];
      const things = this.#things[category];
      const { known } = this.#ledger;
      if (things.isStored) {
        await inSlices(this.#database, keys, (key) => {
          const now = things.look(key, known);
          const plan = this.#plan(key, now);
          if (plan.isChange) {
            this.#attempt(plan, () =>
              this.#ledger.atOnce(() => things.write(key, plan.wanted, now)),
            );
          }
          this.#finish(plan, plan.isChange ? things.look(key, () => plan.wanted) : now);
        });
        continue;
      }
      for (const key of keys) {
        const now = await things.look(key, known);
        const plan = this.#plan(key, now);
        if (plan.isChange) {
          try {
            await things.write(key, plan.wanted, now);
          } catch (error) {
            // A thing that somebody has saved in this very moment is taken up by the next run.
            const isOther = !isDeepStrictEqual(await things.look(key, known), now);
            if (isOther && stableCode(error) === 'CONFLICT') continue;
            this.#fail(plan, error);
          }
        }
        this.#finish(plan, plan.isChange ? await things.look(key, () => plan.wanted) : now);
      }
    }
  }

  #attempt(plan: Plan, write: () => void): void {
    try {
      write();
    } catch (error) {
      this.#fail(plan, error);
    }
  }

  #fail(plan: Plan, error: unknown): void {
    const why = messageOf(error);
    console.error(`warning: ${plan.row.key} came, but can't be used: ${why}`);
    this.#ledger.unusable.set(plan.row.key, { digest: digestOf(plan.wanted ?? null), why });
  }

  /** Decides what to do about a record, now that the thing stands like this. */
  #plan(key: string, standing: Standing): Plan {
    const { category } = this.#ledger.row(key);
    const things = this.#things[category];
    // The user may have changed it a moment ago.
    const isCompared = this.#ledger.take(category, key, standing);
    const row = this.#ledger.row(key);
    const before = parseHere(row);
    const older = olderOf(row);
    const record = readRecord((older ?? row).state);
    const { open: _, older: __, ...asked } = parseAsked(older ?? row);
    if (!isInDoubt(record)) {
      delete asked.isWithdrawn;
      delete asked.withdrawnWith;
    }
    const plan = { row, record, asked, older, open: [] as OpenQuestion[], isChange: false };
    const found = standing.is === 'here' ? standing.members : undefined;

    // Nothing comes into force over what was not compared.
    if (!isCompared) return { ...plan, here: before, wanted: undefined, isWaiting: true };
    if (asked.isUnshared && found) {
      plan.open.push(this.#ask(row, { kind: 'conflict', values: null }, found));
      return { ...plan, here: before, wanted: found };
    }
    if (!before && asked.answers?.released) return { ...plan, here: before, wanted: undefined };
    const result = settle(record, before, {
      ...rulesOf(things, key),
      answerTo: (question) => asked.answers?.[this.#ask(row, question).digest],
      withheld: standing.is === 'here' ? standing.withheld : undefined,
      isLeftToOthers: asked.isWithdrawn || (asked.isForeign && !before),
    });
    const wanted = valuesOf(result.here);
    plan.open.push(...result.questions.map((question) => this.#ask(row, question, wanted)));
    // An older state comes back as a whole, once all of it is allowed.
    if (older && result.questions.some(({ kind }) => kind === 'guarded')) {
      return { ...plan, here: before, wanted };
    }
    const { owner } = things;
    const isAsked = owner !== undefined && plan.open.length > 0;
    const lacking = !before && (wanted || isAsked) ? things.lacks(key, wanted ?? {}) : undefined;
    if (lacking) {
      // Nobody is asked about the key of something that does not come.
      if (owner && !this.#ledger.questions.has(owner(key))) plan.open.length = 0;
      return { ...this.#waitFor(lacking, plan, wanted), here: before, wanted };
    }
    const hasFailed = this.#hasFailed(key, wanted);
    return {
      ...plan,
      here: hasFailed ? before : result.here,
      wanted,
      isChange: result.isChange && !hasFailed && !isSame(wanted, found),
    };
  }

  /** The thing has to wait for what it belongs to. Only the project itself asks for its folder. */
  #waitFor<Given extends Pick<Plan, 'row' | 'asked' | 'open'>>(
    { project }: { project?: string },
    plan: Given,
    wanted: Members | undefined,
  ): Given & { isWaiting: boolean } {
    const { key, category } = plan.row;
    const asks =
      project && (key === projectKey(project) || !this.#ledger.knows(projectKey(project)));
    if (!asks) return { ...plan, isWaiting: true };
    const label = legible(this.#things[category].label(key, wanted ?? {})).slice(0, MAX_LABEL);
    const digest = digestOf(key, 'mapping', key === projectKey(project) ? wanted : null);
    if (plan.asked.answers?.[digest] !== 'reject') {
      plan.open.push({ reason: 'mapping', digest, label, mappingKey: project });
    }
    return { ...plan, isWaiting: true };
  }

  #hasFailed(key: string, wanted: Members | undefined): boolean {
    const failed = this.#ledger.unusable.get(key);
    return failed !== undefined && failed.digest === digestOf(wanted ?? null);
  }

  /** Why the first of these that can't be used here can't be. */
  failureOf(keys: readonly string[]): string | undefined {
    return keys.map((key) => this.#ledger.unusable.get(key)?.why).find(Boolean);
  }

  /** The user asks for another try. */
  retry(): void {
    for (const key of this.#ledger.unusable.keys()) this.#ledger.unsettled.add(key);
    this.#ledger.unusable.clear();
  }

  #ask(row: Row, { kind, values, mine }: Question, wanted?: Members): OpenQuestion {
    const { key, category } = row;
    const isNew = parseAsked(row).isNew ?? false;
    const things = this.#things[category];
    const isWithout = values && !this.#sharesSecrets && things.needsSecrets?.(values);
    const usual = isNew ? 'newDevice' : 'securityChange';
    const reason = kind === 'conflict' ? kind : isWithout ? 'dependency' : usual;
    const label = legible(things.label(key, { ...wanted, ...values }));
    if (kind !== 'conflict') {
      const digest = digestOf(key, reason, values);
      return { reason, digest, label, ...things.facts?.(key, { ...wanted, ...values }) };
    }
    // Whoever decides has both sides before them: what was written here since is asked about anew.
    const digest = digestOf(key, reason, values, sorted((values ? mine : wanted) ?? {}));
    const shown = <Given extends Members | null | undefined>(given: Given) =>
      category === 'credentials' && given ? { value: HIDDEN } : given;
    return {
      reason,
      digest,
      label,
      sides: sidesOf(shown(wanted && { ...wanted, ...mine }), shown(values)),
    };
  }

  #finish(plan: Plan, standing: Standing): void {
    const { row, record, asked, older, open, isChange } = plan;
    const { key } = row;
    const hasFailed = this.#hasFailed(key, plan.wanted);
    const before = parseHere(row);
    let here = hasFailed ? before : plan.here;
    if (isChange && !hasFailed) {
      add(this.arrived, row.category, key);
      // Values read back count as arrived, so that they are not taken for changes by the user.
      here = here && standing.is === 'here' ? readBack(here, standing, before) : undefined;
    }
    // Questions that can't be read whole are not offered.
    const legibleOnes = open.filter(({ label }) => label.length <= MAX_LABEL);
    const next: Asked = { ...asked, ...(legibleOnes.length > 0 && { open: legibleOnes }) };
    if (here) {
      delete next.isNew;
      delete next.isForeign;
    }
    const isNameTaken = standing.is === 'missing' && standing.isTaken && isAlive(record);
    if (legibleOnes.length < open.length) {
      this.#ledger.unusable.set(key, { digest: '', why: 'it is too long to be shown' });
    } else if (isNameTaken) {
      this.#ledger.unusable.set(key, { digest: '', why: 'something else has this name here' });
    } else if (!hasFailed) this.#ledger.unusable.delete(key);
    const waits = plan.isWaiting || open.some(({ reason }) => reason !== 'conflict');
    const after: Row =
      older && waits
        ? { ...row, asked: textOfAsked({ ...parseAsked(row), open: next.open }) }
        : {
            ...row,
            ...(older && { state: older.state, packs: '' }),
            here: textOfHere(here, record),
            asked: textOfAsked(next),
          };
    if (!isDeepStrictEqual(after, row)) this.#ledger.put(after);
    this.#ledger.compared(key, standing);
    if (!plan.isWaiting) this.#ledger.unsettled.delete(key);
  }

  /** The questions to the user. */
  approvals(): ConfigSyncApproval[] {
    return approvalsOf(this.#ledger.questions);
  }

  /** Takes the user's decision about exactly what was shown, and says which records it concerns. */
  decide(id: string, digest: string, answer: Answer): string[] {
    const shown = this.approvals().find((approval) => approval.id === id);
    if (!shown) throw new SyncError('CONFLICT', 'nothing waits there any more');
    if (shown.digest !== digest) {
      throw new SyncError('CONFLICT', 'it has changed meanwhile: look again');
    }
    if (shown.reason === 'mapping' && answer === 'approve') {
      throw new SyncError('INVALID', 'choose a folder first');
    }
    const answered: string[] = [];
    this.#ledger.atOnce(() => {
      for (const [key, questions] of this.#ledger.questions) {
        for (const question of questions) {
          if (!isBehind(id, key, question)) continue;
          this.#answer(key, question, answer);
          answered.push(key);
        }
      }
    });
    return answered;
  }

  #answer(key: string, question: OpenQuestion, answer: Answer): void {
    const row = this.#ledger.row(key);
    const { isUnshared, older, ...asked } = parseAsked(row);
    const here = parseHere(row);
    const record = readRecord(row.state);
    if (question.reason !== 'conflict') {
      const withAnswer = (to: Asked): Asked => {
        const answers = Object.entries({ ...to.answers, [question.digest]: answer });
        return { ...to, answers: Object.fromEntries(answers.slice(-MAX_ANSWERS)) };
      };
      const allowed = older && { ...older, asked: textOfAsked(withAnswer(parseAsked(older))) };
      const next = !older
        ? withAnswer(asked)
        : answer === 'approve'
          ? { ...asked, older: allowed }
          : asked;
      this.#ledger.save(row, { record, here }, next);
      return;
    }
    const things = this.#things[row.category];
    if (isUnshared) {
      const found = this.#ledger.lastFound(key)?.members ?? {};
      const kept = { record: revive(record, found, this.#changes), here: undefined };
      // As if it had been shared before the deletion, which takes it away here, too, then.
      const stands = Object.entries(found).map(([name, value]) => [
        name,
        { value, stands: record.gone },
      ]);
      const given = { record, here: Object.fromEntries(stands) };
      this.#ledger.save(row, answer === 'reject' ? kept : given, asked);
      return;
    }
    const made = decided(record, here, answer, this.#changes);
    // The user has seen these very values: they are not asked about once more.
    const after = settle(made, here, {
      ...rulesOf(things, key),
      answerTo: () => undefined,
    });
    const allowed = after.questions
      .filter(({ kind }) => kind === 'guarded' && answer === 'approve')
      .map((guarded) => [this.#ask(row, guarded).digest, 'approve' as const]);
    this.#ledger.save(
      row,
      { record: made, here },
      { ...asked, answers: { ...asked.answers, ...Object.fromEntries(allowed) } },
    );
  }

  get hasUnsettled(): boolean {
    return this.#ledger.unsettled.size > 0;
  }
}

/** The older state that the user has gone back to, unless somebody has changed the thing since. */
function olderOf(row: Row): Asked['older'] {
  const { older } = parseAsked(row);
  if (!older) return undefined;
  const joined = join(readRecord(row.state), readRecord(older.state));
  return writeRecord(joined) === older.state ? older : undefined;
}

/** What a category says about changes of its things. */
const rulesOf = (things: Things, key: string): Omit<SettleOptions, 'answerTo'> => ({
  mayYield: (member) => things.mayYield?.(member) ?? false,
  guarded: (wanted, now) => things.guarded?.(wanted, now, key) ?? [],
});

const projectKey = (id: string) => `project:${id}`;

/** What is in force after something was written. */
function readBack(
  wanted: Here,
  { members, withheld = {} }: Standing & { is: 'here' },
  before: Here | undefined,
): Here {
  const names = new Set([...Object.keys(wanted), ...Object.keys(members)]);
  return Object.fromEntries(
    [...names].flatMap((name) => {
      if (!Object.hasOwn(withheld, name)) {
        return [[name, inForce(members[name], wanted[name]?.stands ?? {})]];
      }
      return before?.[name] ? [[name, before[name]]] : [];
    }),
  );
}

function add(lists: Map<ConfigSyncCategory, string[]>, category: ConfigSyncCategory, key: string) {
  const keys = lists.get(category);
  if (keys) keys.push(key);
  else lists.set(category, [key]);
}

interface Plan {
  row: Row;
  older: Asked['older'];
  record: SharedRecord;
  asked: Asked;
  open: OpenQuestion[];
  here: Here | undefined;
  wanted: Members | undefined;
  isChange: boolean;
  /** Something else has to be here first. */
  isWaiting?: boolean;
}
