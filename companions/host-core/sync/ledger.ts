import type { Database } from 'better-sqlite3';
import { CodedError } from '#shared/errors';
import type { ConfigSyncCategory, ConfigSyncLeftOut } from '#shared/host';
import { legible } from '#shared/legible';
import { record as objectOf } from '#shared/values';
import { restored } from './decisions.ts';
import { createMemory, type Memory, type Remembered } from './memory.ts';
import {
  type Changes,
  deleted,
  first,
  type Here,
  inForce,
  isAlive,
  isInDoubt,
  isSame,
  isWithin,
  join,
  type Members,
  NEVER,
  note,
  replaceMembers,
  type SharedRecord,
  seenOf,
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
import { newestValues } from './settle.ts';
import { inSlices } from './slices.ts';
import { readRecord, writeRecord } from './stored-record.ts';
import type { AllThings, Hindrance, Known, Standing } from './things/things.ts';
import { REVISIONS_KEPT_MS } from './vault/heads.ts';
import type { PackRecord } from './vault/packs.ts';

export interface LedgerOptions {
  database: Database;
  things: AllThings;
  changes: Changes;
}

type Begun = (category: ConfigSyncCategory, record: PackRecord) => void;

/** What the row of a thing says that was never shared. */
const NOTHING_YET = { state: '{}', packs: '', here: null, asked: null };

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
  readonly #memory: Memory;
  /** The state of each thing when it was last compared with its record. */
  readonly #found = new Map<string, string>();
  readonly #hindrances = new Map<string, ConfigSyncLeftOut[]>();
  #places: Remembered['places'];

  constructor({ database, things, changes }: LedgerOptions) {
    this.#database = database;
    this.#things = things;
    this.#changes = changes;
    this.#statements = prepareRows(database);
    this.#memory = createMemory(database);
    this.#places = this.#memory.get('places') ?? {};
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
      const place = things.place?.();
      const left = new Set(this.#statements.here.all(category));
      const seen = new Set<string>();
      const look = (key: string, standing: Standing) => {
        seen.add(key);
        const text = standing.is === 'here' ? JSON.stringify(standing) : '';
        if (text && this.#found.get(key) === text) return;
        this.take(category, key, standing, { joins, begun });
        this.#found.set(key, text);
      };
      await inSlices(this.#database, await things.read(this.known), ([key, standing]) => {
        left.delete(key);
        look(key, standing);
      });
      if (things.isStored) {
        await inSlices(this.#database, left, (key) => look(key, things.look(key, this.known)));
      } else {
        for (const key of left) look(key, await things.look(key, this.known));
      }
      for (const [key, [hindered]] of this.#hindrances) {
        if (hindered?.category !== category || seen.has(key)) continue;
        const row = this.#statements.get.get(key);
        // What hinders a thing that others share may be this file, which takes its place here.
        if (!row || !isAlive(readRecord(row.state))) this.#hindrances.delete(key);
      }
      // From now on, what is missing in this folder was taken away from it.
      if (place !== undefined && place !== this.#places[category]) {
        this.#places = { ...this.#places, [category]: place };
        this.#memory.set('places', this.#places);
      }
    }
  }

  /** The members of a thing as they are in force here, or else as others have them. */
  readonly known: Known = (key) => {
    const row = this.#statements.get.get(key);
    return row && (valuesOf(parseHere(row)) ?? newestValues(readRecord(row.state)));
  };

  /**
   * Takes up a thing as it stands here. These two rules hold for all that is shared:
   * - Deleted is only what somebody has taken away from where it stood: the place can be read, it is
   *   the same as before, and what the thing belongs to is there.
   * - Others replace and delete only what was compared with its record.
   * Answers whether it was. Else nothing of the record comes into force here.
   */
  take(
    category: ConfigSyncCategory,
    key: string,
    standing: Standing,
    { joins = false, begun }: { joins?: boolean; begun?: Begun | undefined } = {},
  ): boolean {
    this.#hindrances.delete(key);
    const place = this.#places[category];
    const from = standing.is === 'here' || standing.is === 'missing' ? standing.from : undefined;
    const isElsewhere = from !== undefined && place !== undefined && from !== place;
    if (standing.is === 'here') {
      return this.#compare(category, key, standing, { joins, begun, isElsewhere });
    }
    const row = this.#statements.get.get(key);
    const here = row && parseHere(row);
    const { isAway, stoodIn = place, ...asked } = row ? parseAsked(row) : {};
    const away: Asked = { ...asked, isAway: true, ...(stoodIn && { stoodIn }) };
    if (standing.is === 'closed') {
      this.#hinder(category, key, standing.why);
      const folder = this.#things[category].place?.();
      const isOther = stoodIn !== undefined && folder !== undefined && folder !== stoodIn;
      // Back in its place, it is itself, whatever it says: somebody may delete it there.
      const next: Asked = isOther && here ? away : asked;
      if (row && isAway !== next.isAway) {
        this.save(row, { record: readRecord(row.state), here }, next);
      }
      return false;
    }
    if (!row || !here) return !(standing.is === 'missing' && standing.isTaken);
    const record = readRecord(row.state);
    const things = this.#things[category];
    const { older } = asked;
    const isToGo =
      !isAlive(record) ||
      (older && (parseAsked(older).isWithdrawn || !isAlive(readRecord(older.state))));
    // A folder without its files is left where the program was ended while it took the thing away.
    const isHalfGone = standing.is === 'away' && isToGo && things.place?.() === place;
    const isOutOfReach = standing.is === 'away' && !isHalfGone;
    if (isOutOfReach || things.lacks(key, valuesOf(here) ?? {})) {
      if (!isAway) this.save(row, { record, here }, away);
      return false;
    }
    if (isAway || isElsewhere || isHalfGone || standing.is === 'dropped') {
      // Like something new, also for the user who has to allow it.
      const { answers: _, ...rest } = asked;
      this.save(row, { record, here: undefined }, rest);
    } else {
      this.save(
        row,
        note({ record, here }, undefined, this.#changes, () => false),
        asked,
      );
    }
    return true;
  }

  /** Takes up the user's changes to a thing that is here. */
  #compare(
    category: ConfigSyncCategory,
    key: string,
    { members, withheld = {} }: Standing & { is: 'here' },
    {
      joins,
      begun,
      isElsewhere,
    }: { joins: boolean; begun: Begun | undefined; isElsewhere: boolean },
  ): boolean {
    const things = this.#things[category];
    const row = this.#statements.get.get(key);
    const { isAway, stoodIn: _, ...asked } = row ? parseAsked(row) : {};
    const before = row && { record: readRecord(row.state), here: parseHere(row) };
    const found = { ...members };
    for (const [name, why] of Object.entries(withheld)) {
      this.#hinder(category, key, why, name);
      const value = before?.here?.[name]?.value;
      if (value !== undefined) found[name] = value;
    }
    if (!before?.here && Object.keys(found).length === 0) return true;
    if (!joins) this.#noteTyped(category, key, found, before?.here);
    if (!row || !before) return this.#begin(category, key, found, begun);
    // What came in its place while it was away adds to it, and takes nothing away.
    if ((isAway || isElsewhere) && !isSame(found, valuesOf(before.here))) before.here = undefined;
    if (isAway) things.returned?.(key);
    if (!before.here && !isAlive(before.record) && (joins || asked.isUnshared)) {
      this.save(row, before, { ...asked, isUnshared: true });
      return true;
    }
    // Others have it again, and may delete it once more: they have not seen what nobody has decided on.
    if (asked.isUnshared) {
      const names = Object.keys(found);
      before.here = Object.fromEntries(names.map((name) => [name, inForce(undefined, {})]));
    }
    const mayYield = (member: string) => things.mayYield?.(member) ?? false;
    const after = note(before, found, this.#changes, mayYield);
    const isUnchanged = after.record === before.record && after.here === before.here;
    if (isUnchanged && !asked.isUnshared && !isAway) return true;
    // Whoever has gone back to a time without it wants it again.
    const { isUnshared, isWithdrawn, withdrawnWith, ...rest } = asked;
    if (writeRecord(after.record).length > MAX_RECORD_BYTES) {
      this.#hinder(category, key, 'tooLong');
      return false;
    }
    this.save(row, after, rest);
    return true;
  }

  /**
   * What was typed for a thing is news of the thing itself: whoever deletes it elsewhere has not seen
   * that, and the user is asked.
   */
  #noteTyped(
    category: ConfigSyncCategory,
    key: string,
    found: Members,
    before: Here | undefined,
  ): void {
    const { owner, namedBy } = this.#things[category];
    if (!owner || isSame(found, valuesOf(before))) return;
    const row = this.#statements.get.get(owner(key));
    // An owner that was not put up yet is news by itself.
    if (!row?.packs || parseAsked(row).older) return;
    const here = parseHere(row);
    const member = namedBy?.(key).find((name) => here?.[name]);
    if (!here || !member) return;
    const stood = { ...here, [member]: inForce(undefined, here[member]?.stands ?? {}) };
    const noted = { record: readRecord(row.state), here: stood };
    const after = note(noted, valuesOf(here), this.#changes, () => false);
    this.save(row, after, parseAsked(row));
  }

  /** Notes that a thing, or a part of it, stays out of all that is shared. */
  #hinder(category: ConfigSyncCategory, key: string, why: Hindrance, part = ''): void {
    if (why === 'own') return;
    const name = this.#things[category].label(key, {}) || key.slice(key.indexOf(':') + 1);
    const label = [name, part.slice(part.indexOf(':') + 1)].filter(Boolean).join('/');
    const known = this.#hindrances.get(key) ?? [];
    this.#hindrances.set(key, [...known, { category, label: legible(label), why }]);
  }

  /** All that is here and can't travel, or has arrived and can't be used. */
  get leftOut(): ConfigSyncLeftOut[] {
    const unusable = [...this.unusable].flatMap(([key, { why }]): ConfigSyncLeftOut[] => {
      const category = this.categoryOf(key);
      if (!category) return [];
      const label = this.#things[category].label(key, this.known(key) ?? {});
      return [{ category, label: legible(label), why: 'unusable', reason: legible(why) }];
    });
    return [...[...this.#hindrances.values()].flat(), ...unusable];
  }

  /** Takes up something new, in which nobody else has a say yet. */
  #begin(category: ConfigSyncCategory, key: string, found: Members, begun?: Begun): boolean {
    const state = writeRecord(first(found, this.#changes));
    if (state.length > MAX_RECORD_BYTES) {
      this.#hinder(category, key, 'tooLong');
      return false;
    }
    this.put({ key, category, state, packs: '', here: WHOLE, asked: null });
    begun?.(category, { key, state });
    return true;
  }

  /** Stores a record that has changed, which is then to be settled. */
  save(
    row: Pick<Row, 'key' | 'category' | 'state' | 'packs'>,
    { record, here }: { record: SharedRecord; here: Here | undefined },
    asked: Asked,
  ): void {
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
  lastFound(key: string): (Standing & { is: 'here' }) | undefined {
    const text = this.#found.get(key);
    return text ? JSON.parse(text) : undefined;
  }

  /** The thing was compared with its record, and stands like this. */
  compared(key: string, standing: Standing): void {
    if (standing.is === 'here') this.#found.set(key, JSON.stringify(standing));
    else this.#found.delete(key);
    // What is left in the place of a thing that has gone does not hinder it from coming back.
    if (standing.is === 'away' || standing.is === 'missing') this.#hindrances.delete(key);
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
        const asked = textOfAsked({ isForeign: true, ...(!met && { isNew: true }) });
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
      if (!categories.includes(category)) continue;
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
      if (!packs) continue;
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
    wasThere: (key: string) => boolean,
  ): Promise<void> {
    const { owner } = this.#things[category];
    const keys = new Set([...this.#statements.keysOf.all(category), ...records.keys()]);
    await inSlices(this.#database, keys, (key) => {
      const old = records.get(key) ?? NEVER;
      // A project stays where its folder is, and a secret goes with what it belongs to.
      if (!isAlive(old) && (category === 'projects' || owner)) return;
      if (owner && !wasThere(owner(key))) return;
      const row = this.#statements.get.get(key) ?? { ...NOTHING_YET, key, category };
      const { older, ...known } = parseAsked(row);
      // What others have deleted is the user's to decide about, who is asked already.
      if (known.isAway || known.isUnshared) return;
      // Parts that can't be compared stay as they are, and with them a thing that would go.
      const isHindered = this.#hindrances.has(key);
      const { withheld = {} } = (isHindered && this.lastFound(key)) || {};
      if (isHindered && (!isAlive(old) || Object.keys(withheld).length === 0)) return;
      const {
        open: _,
        answers = {},
        isWithdrawn,
        withdrawnWith = {},
        isForeign,
        broughtBack,
        ...rest
      } = known;
      const record = readRecord(row.state);
      const isBroughtBack = broughtBack !== undefined && isWithin(seenOf(record), broughtBack);
      const here = parseHere(row);
      const isLeftToOthers = isWithdrawn || (isForeign && isInDoubt(record));
      const next = restored(record, here, old, this.#changes, {
        withdrawn: isLeftToOthers ? withdrawnWith : undefined,
        hasRefused: Object.values(answers).includes('reject'),
        isBroughtBack,
        withheld,
      });
      if (!next) {
        if (older) this.save(row, { record, here }, known);
        return;
      }
      const { withdrawn } = next;
      const asked = textOfAsked({
        ...rest,
        ...(withdrawn && { isWithdrawn: true, withdrawnWith: withdrawn }),
        ...((isBroughtBack || !isAlive(record)) && { broughtBack: seenOf(next.record) }),
      });
      const to = { state: writeRecord(next.record), asked };
      this.save(row, { record, here }, { ...known, older: to });
    });
  }

  /**
   * Deletes what belongs to things that were deleted so long ago that nobody goes back to them. Only
   * for a device that has just seen what the others did: they may have brought one back.
   */
  async clearLeftBehind(categories: readonly ConfigSyncCategory[]): Promise<void> {
    const now = this.#changes.now();
    const isDeleted = (key: string) => {
      const row = this.#statements.get.get(key);
      return row && categories.includes(row.category) && !isAlive(readRecord(row.state));
    };
    for (const category of categories) {
      const { owner, lacks } = this.#things[category];
      await inSlices(this.#database, owner ? this.#statements.keysOf.all(category) : [], (key) => {
        const row = this.row(key);
        const { leftBehindAt, ...asked } = parseAsked(row);
        const isLeftBehind = owner && lacks(key, {}) && isDeleted(owner(key));
        const since = isLeftBehind ? (leftBehindAt ?? now) : undefined;
        const record = readRecord(row.state);
        if (since !== undefined && (now - since > REVISIONS_KEPT_MS || !isAlive(record))) {
          if (isAlive(record) || row.here) {
            this.save(row, { record: deleted(record), here: undefined }, {});
          }
        } else if (since !== leftBehindAt) {
          this.put({ ...row, asked: textOfAsked({ ...asked, leftBehindAt: since }) });
        }
      });
    }
  }

  /** Gives a project that has its folder now to those things that are limited to it. */
  rescope(project: string): void {
    for (const category of ['mcp', 'skills', 'subagents'] as const) {
      const things = this.#things[category];
      for (const key of this.#statements.here.all(category)) {
        const members = this.known(key);
        const { projects } = objectOf(members?.scope) ?? {};
        if (members && Array.isArray(projects) && projects.includes(project)) {
          things.rescope?.(key, members);
        }
      }
    }
  }

  /** Stops comparing the things of these categories with their records. */
  leave(categories: readonly ConfigSyncCategory[]): void {
    for (const category of categories) {
      for (const key of this.#statements.keysOf.all(category)) {
        this.#found.delete(key);
        this.#hindrances.delete(key);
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
    this.#changes.begin();
    this.#statements.clear.run();
    this.#found.clear();
    this.#hindrances.clear();
    this.unusable.clear();
    this.questions.clear();
    this.unsettled.clear();
  }

  counts(): { records: number; secrets: number; excluded: number } {
    const { all, ofCategory } = this.#statements;
    return {
      records: all.get() ?? 0,
      secrets: ofCategory.get('credentials') ?? 0,
      excluded: this.leftOut.length,
    };
  }
}
