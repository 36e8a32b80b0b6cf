import type { Database } from 'better-sqlite3';
import { CodedError, messageOf } from '#shared/errors';
import type { ConfigSyncApproval, ConfigSyncCategory } from '#shared/host';
import { legible } from '#shared/legible';
import { approvalsOf, digestOf, isBehind, MAX_LABEL } from './approvals.ts';
import { decided, restored, takenBack } from './decisions.ts';
import { SyncError } from './failure.ts';
import {
  type Changes,
  first,
  type Here,
  isAlive,
  isSame,
  join,
  type Members,
  NEVER,
  note,
  replaceMembers,
  revive,
  type SharedRecord,
  valuesOf,
} from './record.ts';
import {
  type Asked,
  type OpenQuestion,
  parseAsked,
  parseHere,
  prepareRows,
  type Row,
  textOfAsked,
  textOfHere,
  WHOLE,
} from './rows.ts';
import { type Answer, type Question, settle } from './settle.ts';
import { inSlices } from './slices.ts';
import { readRecord, writeRecord } from './stored-record.ts';
import type { AllThings } from './things/things.ts';
import type { PackRecord } from './vault/packs.ts';

export interface LedgerOptions {
  database: Database;
  things: AllThings;
  changes: Changes;
}

type Begun = (category: ConfigSyncCategory, record: PackRecord) => void;

/** Stands for the packs of a restored record that the user has to allow here before it travels. */
const HELD = 'held';
export const MAX_RECORD_BYTES = 1024 * 1024;
export const MAX_RECORDS = 100_000;
/** Answers to older questions about the same thing are forgotten. */
const MAX_ANSWERS = 20;

/**
 * The histories of all that this device shares, and what of them is in force here. Works in short
 * pieces, so that others get their turn.
 */
export class Ledger {
  /** Records put in force since the last look: keys by category. */
  readonly arrived = new Map<ConfigSyncCategory, string[]>();

  /** Does all of a work or nothing. */
  readonly atOnce: (work: () => void) => void;

  readonly #things: AllThings;
  readonly #changes: Changes;
  readonly #database: Database;
  readonly #statements: ReturnType<typeof prepareRows>;
  /** The state of each thing when it was last compared with its record. */
  readonly #found = new Map<string, string>();
  /** Records that may hold something that is not in force yet. */
  readonly #unsettled = new Set<string>();
  /** Else the user has to enter them on each device. */
  #sharesSecrets = false;
  /**
   * Records that arrived but can't be used here, with the values that were tried. Each start tries
   * them again.
   */
  readonly #failed = new Map<string, { digest: string; why: string }>();
  readonly #open = new Map<string, OpenQuestion[]>();

  constructor({ database, things, changes }: LedgerOptions) {
    this.#database = database;
    this.#things = things;
    this.#changes = changes;
    this.#statements = prepareRows(database);
    this.atOnce = database.transaction((work: () => void) => work());
    for (const row of this.#statements.asked.all()) {
      const { open } = parseAsked(row);
      if (open?.length) this.#open.set(row.key, open);
    }
    for (const key of this.#statements.keys.all()) this.#unsettled.add(key);
  }

  /**
   * Takes up what the user has changed. Those that `joins` meet the others' for the first time.
   * `begun` is told what nobody has shared before.
   */
  async capture(
    categories: readonly ConfigSyncCategory[],
    joins = false,
    begun?: Begun,
  ): Promise<void> {
    for (const category of categories) {
      const things = this.#things[category];
      const missing = new Set(this.#statements.here.all(category));
      const look = (key: string, found?: Members) => {
        const text = found ? JSON.stringify(found) : '';
        if (this.#found.get(key) === text) return;
        this.#note(category, key, found, joins, begun);
        // A thing that is only hidden may be gone at the next look, so its absence is not noted.
        if (found || !things.isHidden?.(key)) this.#found.set(key, text);
      };
      await inSlices(this.#database, await things.read(), ([key, found]) => {
        missing.delete(key);
        look(key, found);
      });
      await inSlices(this.#database, missing, (key) => look(key));
    }
  }

  #note(
    category: ConfigSyncCategory,
    key: string,
    found: Members | undefined,
    joins: boolean,
    begun?: Begun,
  ): boolean {
    const things = this.#things[category];
    const row = this.#statements.get.get(key);
    if (!row) return found !== undefined && this.#begin(category, key, found, begun);
    const before = { record: readRecord(row.state), here: parseHere(row) };
    const asked = parseAsked(row);
    if (!found && before.here && things.isHidden?.(key)) return false;
    if (found && !before.here && !isAlive(before.record) && (joins || asked.isUnshared)) {
      return this.#save(row, before, { ...asked, isUnshared: true });
    }
    if (!found && before.here && things.whenGone === 'released') {
      const answers = { released: 'reject' } as const;
      return this.#save(row, { ...before, here: undefined }, { ...asked, answers });
    }
    const present = !found && before.here && things.whenGone === 'emptied' ? {} : found;
    const mayYield = (member: string) => things.mayYield?.(member) ?? false;
    const after = note(before, present, this.#changes, mayYield);
    if (after.record === before.record && after.here === before.here && !asked.isUnshared) {
      return false;
    }
    const { isUnshared: _, ...rest } = asked;
    // Too large to travel: it stays as it is, here.
    if (writeRecord(after.record).length > MAX_RECORD_BYTES) return false;
    return this.#save(row, after, rest);
  }

  /** Takes up something new, in which nobody else has a say yet. */
  #begin(category: ConfigSyncCategory, key: string, found: Members, begun?: Begun): boolean {
    const state = writeRecord(first(found, this.#changes));
    if (state.length > MAX_RECORD_BYTES) return false;
    this.#statements.put.run({ key, category, state, packs: '', here: WHOLE, asked: null });
    begun?.(category, { key, state });
    return true;
  }

  #save(
    row: Pick<Row, 'key' | 'category' | 'state' | 'packs'>,
    { record, here }: { record: SharedRecord; here: Here | undefined },
    asked: Asked,
  ): true {
    const { key, category } = row;
    const state = writeRecord(record);
    const packs = state === row.state ? row.packs : '';
    this.#statements.put.run({
      ...{ key, category, state, packs },
      here: textOfHere(here, record),
      asked: textOfAsked(asked),
    });
    this.#unsettled.add(key);
    return true;
  }

  /**
   * Joins the records of a pack with those here. Answers whether a deleted one came back by that,
   * which has then forgotten a part of its members.
   */
  async join(
    pack: string,
    category: ConfigSyncCategory,
    records: Iterable<readonly [key: string, record: SharedRecord]>,
    isListed: (pack: string) => boolean,
  ): Promise<boolean> {
    let cameBack = false;
    const met = this.#met(category);
    await inSlices(this.#database, records, ([key, incoming]) => {
      const row = this.#statements.get.get(key);
      const state = writeRecord(incoming);
      if (row && row.category !== category) return;
      if (!row) {
        const asked = met ? null : JSON.stringify({ isNew: true } satisfies Asked);
        this.#statements.put.run({ key, category, state, packs: pack, here: null, asked });
        this.#unsettled.add(key);
        return;
      }
      const packs = row.packs.split(' ').filter(isListed);
      if (row.state === state) {
        this.#statements.packs.run([...new Set([...packs, pack])].join(' '), key);
        return;
      }
      const before = readRecord(row.state);
      const record = join(before, incoming);
      const joined = writeRecord(record);
      if (joined === row.state) return;
      cameBack ||= !isAlive(before) && isAlive(record);
      const here = row.here && JSON.stringify(parseHere(row));
      this.#statements.join.run(joined, joined === state ? pack : '', here, key);
      this.#unsettled.add(key);
    });
    return cameBack;
  }

  #met(category: ConfigSyncCategory): boolean {
    return this.#statements.anyHere.get(category) !== undefined;
  }

  /** Puts in force what needs no question, and says what failed by itself. */
  async settle(categories: readonly ConfigSyncCategory[]): Promise<void> {
    this.#sharesSecrets = categories.includes('credentials');
    const byCategory = new Map<ConfigSyncCategory, string[]>();
    await inSlices(this.#database, [...this.#unsettled].sort(), (key) => {
      const category = this.#statements.categoryOf.get(key);
      if (category && categories.includes(category)) add(byCategory, category, key);
    });
    // Categories that others need come first.
    for (const category of categories) {
      const keys = byCategory.get(category) ?? [];
      const things = this.#things[category];
      if (things.isStored) {
        await inSlices(this.#database, keys, (key) => {
          const found = things.find(key);
          const plan = this.#plan(key, found);
          if (plan.isChange) {
            this.#attempt(plan, () => this.atOnce(() => things.write(key, plan.wanted, found)));
          }
          this.#finish(plan, plan.isChange ? things.find(key) : found);
        });
        continue;
      }
      for (const key of keys) {
        const found = await things.find(key);
        const plan = this.#plan(key, found);
        if (plan.isChange) {
          await things.write(key, plan.wanted, found).catch((error) => this.#fail(plan, error));
        }
        this.#finish(plan, plan.isChange ? await things.find(key) : found);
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
    this.#failed.set(plan.row.key, { digest: digestOf(plan.wanted ?? null), why });
  }

  /** Decides what to do about a record, now that `found` is here. */
  #plan(key: string, found: Members | undefined): Plan {
    const first = this.#row(key);
    const things = this.#things[first.category];
    // The user may have changed it a moment ago.
    const isNoted = (found || first.here) && this.#note(first.category, key, found, false);
    const row = isNoted ? this.#row(key) : first;
    const record = readRecord(row.state);
    const before = parseHere(row);
    const { open: _, ...asked } = parseAsked(row);
    const plan = { row, record, asked, open: [] as OpenQuestion[] };

    if (asked.isUnshared && found) {
      plan.open.push(this.#ask(row, { kind: 'conflict', values: null }, found));
      return { ...plan, here: before, wanted: found, isChange: false };
    }
    if (!before && asked.answers?.released) {
      return { ...plan, here: before, wanted: undefined, isChange: false };
    }
    const result = settle(record, before, {
      mayYield: (member) => things.mayYield?.(member) ?? false,
      guarded: (wanted, now) => things.guarded?.(wanted, now, key) ?? [],
      answerTo: (question) => asked.answers?.[this.#ask(row, question).digest],
    });
    const wanted = valuesOf(result.here);
    plan.open.push(...result.questions.map((question) => this.#ask(row, question, wanted)));
    const missing = wanted && !before ? things.missing?.(key, wanted) : undefined;
    if (missing && !missing.project) {
      return { ...plan, here: before, wanted, isChange: false, isWaiting: true };
    }
    if (missing?.project) {
      const label = legible(things.label(key, wanted ?? {})).slice(0, MAX_LABEL);
      const digest = digestOf(key, 'mapping', wanted);
      if (asked.answers?.[digest] !== 'reject') {
        plan.open.push({ reason: 'mapping', digest, label, mappingKey: missing.project });
      }
      return { ...plan, here: before, wanted, isChange: false };
    }
    const hasFailed = this.#hasFailed(key, wanted);
    return {
      ...plan,
      here: hasFailed ? before : result.here,
      wanted,
      isChange: result.isChange && !hasFailed && !isSame(wanted, found),
    };
  }

  #hasFailed(key: string, wanted: Members | undefined): boolean {
    const failed = this.#failed.get(key);
    return failed !== undefined && failed.digest === digestOf(wanted ?? null);
  }

  /** Why the first of these that can't be used here can't be. */
  failureOf(keys: readonly string[]): string | undefined {
    return keys.map((key) => this.#failed.get(key)?.why).find(Boolean);
  }

  /** The user asks for another try. */
  retry(): void {
    for (const key of this.#failed.keys()) this.#unsettled.add(key);
    this.#failed.clear();
  }

  #row(key: string): Row {
    const row = this.#statements.get.get(key);
    if (row) return row;
    throw new CodedError('NOT_FOUND', `nothing is shared as ${key}`);
  }

  #ask(row: Row, { kind, values }: Question, wanted?: Members): OpenQuestion {
    const { key, category } = row;
    const isNew = parseAsked(row).isNew ?? false;
    const things = this.#things[category];
    const isWithout = values && !this.#sharesSecrets && things.needsSecrets?.(values);
    const usual = isNew ? 'newDevice' : 'securityChange';
    const reason = kind === 'conflict' ? kind : isWithout ? 'dependency' : usual;
    const digest = digestOf(key, reason, values);
    const label = legible(things.label(key, { ...wanted, ...values }));
    return { reason, digest, label };
  }

  #finish(plan: Plan, found: Members | undefined): void {
    const { row, record, asked, open, isChange } = plan;
    const { key } = row;
    const hasFailed = this.#hasFailed(key, plan.wanted);
    const before = parseHere(row);
    let here = hasFailed ? before : plan.here;
    if (isChange && !hasFailed) {
      add(this.arrived, row.category, key);
      // Values read back count as arrived, so that they are not taken for changes by the user.
      here =
        found &&
        here &&
        Object.fromEntries(
          [...new Set([...Object.keys(here), ...Object.keys(found)])].map((name) => {
            const stands = here?.[name]?.stands ?? {};
            return [name, found[name] === undefined ? { stands } : { value: found[name], stands }];
          }),
        );
    }
    // Questions that can't be read whole are not offered.
    const legibleOnes = open.filter(({ label }) => label.length <= MAX_LABEL);
    const next: Asked = { ...asked, ...(legibleOnes.length > 0 && { open: legibleOnes }) };
    if (here) delete next.isNew;
    if (legibleOnes.length < open.length) {
      this.#failed.set(key, { digest: '', why: 'it is too long to be shown' });
    } else if (!hasFailed) this.#failed.delete(key);
    const isHeld = row.packs === HELD && legibleOnes.some(({ reason }) => reason !== 'conflict');
    const packs = row.packs === HELD && !isHeld ? '' : row.packs;
    const texts = { here: textOfHere(here, record), asked: textOfAsked(next) };
    if (texts.here !== row.here || packs !== row.packs || texts.asked !== row.asked) {
      this.#statements.put.run({ ...row, ...texts, packs });
    }
    if (found) this.#found.set(key, JSON.stringify(found));
    else this.#found.delete(key);
    if (!plan.isWaiting) this.#unsettled.delete(key);
    if (legibleOnes.length > 0) this.#open.set(key, legibleOnes);
    else this.#open.delete(key);
  }

  /** The questions to the user. */
  approvals(): ConfigSyncApproval[] {
    return approvalsOf(this.#open);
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
    this.atOnce(() => {
      for (const [key, questions] of this.#open) {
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
    const row = this.#row(key);
    const { isUnshared, ...asked } = parseAsked(row);
    const here = parseHere(row);
    const record = readRecord(row.state);
    const answers = Object.entries({ ...asked.answers, [question.digest]: answer });
    const next: Asked = { ...asked, answers: Object.fromEntries(answers.slice(-MAX_ANSWERS)) };
    if (question.reason !== 'conflict') {
      const isTakenBack = row.packs === HELD && answer === 'reject';
      this.#save(
        row,
        { record: isTakenBack ? takenBack(record, here, this.#changes) : record, here },
        next,
      );
      return;
    }
    const things = this.#things[row.category];
    if (isUnshared) {
      const found: Members = JSON.parse(this.#found.get(key) || '{}');
      const kept = { record: revive(record, found, this.#changes), here: undefined };
      // As if it had been shared before the deletion, which takes it away here, too, then.
      const stands = Object.entries(found).map(([name, value]) => [
        name,
        { value, stands: record.gone },
      ]);
      const given = { record, here: Object.fromEntries(stands) };
      this.#save(row, answer === 'reject' ? kept : given, asked);
      return;
    }
    const made = decided(record, here, answer, this.#changes);
    // The user has seen these very values: they are not asked about once more.
    const after = settle(made, here, {
      mayYield: (member) => things.mayYield?.(member) ?? false,
      guarded: (wanted, now) => things.guarded?.(wanted, now, key) ?? [],
      answerTo: () => undefined,
    });
    const allowed = after.questions
      .filter(({ kind }) => kind === 'guarded' && answer === 'approve')
      .map((guarded) => [this.#ask(row, guarded).digest, 'approve' as const]);
    this.#save(
      row,
      { record: made, here },
      { ...asked, answers: { ...asked.answers, ...Object.fromEntries(allowed) } },
    );
  }

  /** Looks at something anew, since what it needs may be there now. */
  reconsider(): void {
    for (const [key, questions] of this.#open) {
      if (questions.some(({ reason }) => reason === 'mapping')) this.#unsettled.add(key);
    }
  }

  get hasUnsettled(): boolean {
    return this.#unsettled.size > 0;
  }

  /** The records that lie in none of these packs, by category. */
  unpublished(
    categories: readonly ConfigSyncCategory[],
    isListed: (pack: string) => boolean,
  ): Map<ConfigSyncCategory, string[]> {
    const left = new Map<ConfigSyncCategory, string[]>();
    for (const { category, packs } of this.#statements.places.all()) {
      if (!categories.includes(category) || packs === HELD) continue;
      if (packs.split(' ').some(isListed)) continue;
      const keys = this.#statements.keysIn.all(category, packs);
      left.set(category, [...(left.get(category) ?? []), ...keys]);
    }
    return left;
  }

  /** Whether something that was published lies in no pack that is listed: somebody lost it. */
  isMissingSome(
    categories: readonly ConfigSyncCategory[],
    isListed: (pack: string) => boolean,
  ): boolean {
    for (const { category, packs } of this.#statements.places.all()) {
      if (!packs || packs === HELD) continue;
      if (categories.includes(category) && !packs.split(' ').some(isListed)) return true;
    }
    return false;
  }

  statesOf(keys: readonly string[]): PackRecord[] {
    return keys.map((key) => ({ key, state: this.#statements.stateOf.get(key) ?? '{}' }));
  }

  /** The pack holds exactly these. What has changed since is still to be published. */
  async published(pack: string, records: readonly PackRecord[]): Promise<void> {
    await inSlices(this.#database, records, ({ key, state }) => {
      this.#statements.published.run(pack, key, state);
    });
  }

  /** Makes the difference to these older states a change of today. */
  async restore(
    category: ConfigSyncCategory,
    records: ReadonlyMap<string, SharedRecord>,
  ): Promise<void> {
    const keys = new Set([...this.#statements.keysOf.all(category), ...records.keys()]);
    await inSlices(this.#database, keys, (key) => {
      const row = this.#statements.get.get(key);
      const record = row ? readRecord(row.state) : NEVER;
      const old = records.get(key) ?? NEVER;
      const next = restored(record, old, this.#changes);
      if (next === record) return;
      const here = row && parseHere(row);
      const { answers: _, ...asked } = row ? parseAsked(row) : {};
      const state = writeRecord(next);
      this.#save({ key, category, state, packs: HELD }, { record: next, here }, asked);
    });
  }

  /** Stops comparing the things of these categories with their records. */
  leave(categories: readonly ConfigSyncCategory[]): void {
    for (const category of categories) {
      for (const key of this.#statements.keysOf.all(category)) {
        this.#found.delete(key);
        this.#open.delete(key);
        this.#unsettled.add(key);
      }
      this.#statements.leave.run(category);
    }
  }

  knows(key: string): boolean {
    return this.#statements.get.get(key) !== undefined;
  }

  /** Says something about a thing that is not here. */
  change(key: string, member: string, value: string): void {
    const row = this.#row(key);
    const record = replaceMembers(readRecord(row.state), new Map([[member, value]]), this.#changes);
    this.#save(row, { record, here: undefined }, {});
  }

  /** The vault lies elsewhere now, where all is still to be published. */
  forgetPacks(): void {
    this.#statements.forget.run();
  }

  /** All histories are forgotten: the next vault may know them otherwise. */
  clear(): void {
    this.#statements.clear.run();
    this.#found.clear();
    this.#failed.clear();
    this.#open.clear();
    this.#unsettled.clear();
  }

  counts(): { records: number; secrets: number; excluded: number } {
    const { all, ofCategory } = this.#statements;
    return {
      records: all.get() ?? 0,
      secrets: ofCategory.get('credentials') ?? 0,
      excluded: this.#failed.size,
    };
  }
}

function add(lists: Map<ConfigSyncCategory, string[]>, category: ConfigSyncCategory, key: string) {
  const keys = lists.get(category);
  if (keys) keys.push(key);
  else lists.set(category, [key]);
}

interface Plan {
  row: Row;
  record: SharedRecord;
  asked: Asked;
  open: OpenQuestion[];
  here: Here | undefined;
  wanted: Members | undefined;
  isChange: boolean;
  /** Something else has to be here first. */
  isWaiting?: boolean;
}
