import type { Database } from 'better-sqlite3';
import { CodedError } from '#shared/errors';
import type { ConfigSyncCategory } from '#shared/host';
import { restored } from './decisions.ts';
import {
  type Changes,
  first,
  type Here,
  isAlive,
  join,
  type Members,
  NEVER,
  note,
  replaceMembers,
  type SharedRecord,
} from './record.ts';
import {
  type Asked,
  HELD,
  type OpenQuestion,
  parseAsked,
  parseHere,
  prepareRows,
  type Row,
  textOfAsked,
  textOfHere,
  WHOLE,
} from './rows.ts';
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

const MAX_RECORD_BYTES = 1024 * 1024;
export const MAX_RECORDS = 100_000;

/**
 * The histories of all that this device shares, and what it knows of each. Takes up changes made here
 * and those that arrive; the settler puts them in force. Works in short pieces, so that others get
 * their turn.
 */
export class Ledger {
  /** Does all of a work or nothing. */
  readonly atOnce: (work: () => void) => void;

  /** Records that may hold something that is not in force yet. */
  readonly unsettled = new Set<string>();
  /**
   * Records that arrived but can't be used here, with the values that were tried. Each start tries
   * them again.
   */
  readonly unusable = new Map<string, { digest: string; why: string }>();
  /** The open questions to the user, by the keys of their records. */
  readonly questions = new Map<string, OpenQuestion[]>();

  readonly #things: AllThings;
  readonly #changes: Changes;
  readonly #database: Database;
  readonly #statements: ReturnType<typeof prepareRows>;
  /** The state of each thing when it was last compared with its record. */
  readonly #found = new Map<string, string>();

  constructor({ database, things, changes }: LedgerOptions) {
    this.#database = database;
    this.#things = things;
    this.#changes = changes;
    this.#statements = prepareRows(database);
    this.atOnce = database.transaction((work: () => void) => work());
    for (const row of this.#statements.asked.all()) this.#noteQuestions(row);
    for (const key of this.#statements.keys.all()) this.unsettled.add(key);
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
        this.note(category, key, found, joins, begun);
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

  /** Takes up a thing as it is `found` here. False when its record knows that already. */
  note(
    category: ConfigSyncCategory,
    key: string,
    found: Members | undefined,
    joins = false,
    begun?: Begun,
  ): boolean {
    const things = this.#things[category];
    const row = this.#statements.get.get(key);
    if (!row) return found !== undefined && this.#begin(category, key, found, begun);
    const before = { record: readRecord(row.state), here: parseHere(row) };
    const asked = parseAsked(row);
    if (!found && before.here && things.isHidden?.(key)) return false;
    if (found && !before.here && !isAlive(before.record) && (joins || asked.isUnshared)) {
      return this.save(row, before, { ...asked, isUnshared: true });
    }
    if (!found && before.here && things.whenGone === 'released') {
      const answers = { released: 'reject' } as const;
      return this.save(row, { ...before, here: undefined }, { ...asked, answers });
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
    return this.save(row, after, rest);
  }

  /** Takes up something new, in which nobody else has a say yet. */
  #begin(category: ConfigSyncCategory, key: string, found: Members, begun?: Begun): boolean {
    const state = writeRecord(first(found, this.#changes));
    if (state.length > MAX_RECORD_BYTES) return false;
    this.put({ key, category, state, packs: '', here: WHOLE, asked: null });
    begun?.(category, { key, state });
    return true;
  }

  /** Stores a record that has changed, which is then to be settled. */
  save(
    row: Pick<Row, 'key' | 'category' | 'state' | 'packs'>,
    { record, here }: { record: SharedRecord; here: Here | undefined },
    asked: Asked,
  ): true {
    const { key, category } = row;
    const state = writeRecord(record);
    const packs = state === row.state ? row.packs : '';
    this.put({
      key,
      category,
      state,
      packs,
      here: textOfHere(here, record),
      asked: textOfAsked(asked),
    });
    this.unsettled.add(key);
    return true;
  }

  put(row: Row): void {
    this.#statements.put.run(row);
    this.#noteQuestions(row);
  }

  #noteQuestions(row: Row): void {
    const { open = [] } = parseAsked(row);
    if (open.length > 0) this.questions.set(row.key, open);
    else this.questions.delete(row.key);
  }

  row(key: string): Row {
    const row = this.#statements.get.get(key);
    if (row) return row;
    throw new CodedError('NOT_FOUND', `nothing is shared as ${key}`);
  }

  categoryOf(key: string): ConfigSyncCategory | undefined {
    return this.#statements.categoryOf.get(key);
  }

  /** The thing as it was when it was last compared with its record. */
  lastFound(key: string): Members | undefined {
    const text = this.#found.get(key);
    return text ? JSON.parse(text) : undefined;
  }

  /** The thing was compared with its record, and is like this. */
  compared(key: string, found: Members | undefined): void {
    if (found) this.#found.set(key, JSON.stringify(found));
    else this.#found.delete(key);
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
        this.put({ key, category, state, packs: pack, here: null, asked });
        this.unsettled.add(key);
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
      this.unsettled.add(key);
    });
    return cameBack;
  }

  #met(category: ConfigSyncCategory): boolean {
    return this.#statements.anyHere.get(category) !== undefined;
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
      this.save({ key, category, state, packs: HELD }, { record: next, here }, asked);
    });
  }

  /** Stops comparing the things of these categories with their records. */
  leave(categories: readonly ConfigSyncCategory[]): void {
    for (const category of categories) {
      for (const key of this.#statements.keysOf.all(category)) {
        this.#found.delete(key);
        this.questions.delete(key);
        this.unsettled.add(key);
      }
      this.#statements.leave.run(category);
    }
  }

  knows(key: string): boolean {
    return this.#statements.get.get(key) !== undefined;
  }

  /** Says something about a thing that is not here. */
  change(key: string, member: string, value: string): void {
    const row = this.row(key);
    const record = replaceMembers(readRecord(row.state), new Map([[member, value]]), this.#changes);
    this.save(row, { record, here: undefined }, {});
  }

  /** The vault lies elsewhere now, where all is still to be published. */
  forgetPacks(): void {
    this.#statements.forget.run();
  }

  /** All histories are forgotten: the next vault may know them otherwise. */
  clear(): void {
    this.#statements.clear.run();
    this.#found.clear();
    this.unusable.clear();
    this.questions.clear();
    this.unsettled.clear();
  }

  counts(): { records: number; secrets: number; excluded: number } {
    const { all, ofCategory } = this.#statements;
    return {
      records: all.get() ?? 0,
      secrets: ofCategory.get('credentials') ?? 0,
      excluded: this.unusable.size,
    };
  }
}
