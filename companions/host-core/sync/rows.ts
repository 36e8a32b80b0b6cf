import { isDeepStrictEqual } from 'node:util';
import type { Database } from 'better-sqlite3';
import type { ConfigSyncApproval, ConfigSyncCategory } from '#shared/host';
import { type Clock, type Here, hereFrom, type SharedRecord } from './record.ts';
import { type Answer, newestValues } from './settle.ts';
import { readRecord } from './stored-record.ts';

/** A record as it is stored. */
export interface Row {
  key: string;
  category: ConfigSyncCategory;
  state: string;
  here: string | null;
  packs: string;
  asked: string | null;
}

export type OpenQuestion = Omit<ConfigSyncApproval, 'id'>;

/** The facts that keep a record from taking effect without the user. */
export interface Asked {
  /** The record came while this device joined. */
  isNew?: true;
  /** Only others have had the thing. What they disagree about is theirs to decide. */
  isForeign?: true;
  /** The thing is here, but deleted for all others. Nothing of it is shared until the user decides. */
  isUnshared?: true;
  /**
   * It was here, and what it belongs to or where it stood is not now. Nobody has deleted it: it comes
   * back with that.
   */
  isAway?: true;
  /** The folder where it stood before it was away. What lies in another one is something else. */
  stoodIn?: string;
  /** When this device first saw that what it belongs to was deleted for all. */
  leftBehindAt?: number | undefined;
  /** The user has gone back to a time without it. Others may keep it. */
  isWithdrawn?: true;
  /** What was known of it then. All that others have made of it since is news here. */
  withdrawnWith?: Clock;
  /**
   * All that was known of a thing when the user went back to a time before it was deleted. Until somebody
   * changes it, only that has brought it back.
   */
  broughtBack?: Clock;
  /**
   * The record with an older state that the user has gone back to, and has yet to allow here. No other
   * device knows of it.
   */
  older?: Pick<Row, 'state' | 'asked'>;
  answers?: Record<string, Answer>;
  open?: OpenQuestion[];
}

export const textOfAsked = (asked: Asked): string | null =>
  Object.values(asked).some((value) => value !== undefined) ? JSON.stringify(asked) : null;

/** Stands for a thing that is here just as its record says, as nearly all of them are. */
export const WHOLE = '=';

const wholeHere = (record: SharedRecord): Here | undefined =>
  hereFrom(record, newestValues(record));

export function parseHere({ here, state }: Pick<Row, 'here' | 'state'>): Here | undefined {
  if (here === WHOLE) return wholeHere(readRecord(state));
  return here ? JSON.parse(here) : undefined;
}

export function textOfHere(here: Here | undefined, record: SharedRecord): string | null {
  if (!here) return null;
  return isDeepStrictEqual(here, wholeHere(record)) ? WHOLE : JSON.stringify(here);
}

export const parseAsked = (row: Pick<Row, 'asked'>): Asked =>
  row.asked ? JSON.parse(row.asked) : {};

/** The statements about shared records. */
export function prepareRows(database: Database) {
  const columns = 'key, category, state, here, packs, asked';
  const from = 'FROM sync_records';
  return {
    get: database.prepare<[string], Row>(`SELECT ${columns} ${from} WHERE key = ?`),
    asked: database.prepare<[], Row>(`SELECT ${columns} ${from} WHERE asked IS NOT NULL`),
    keys: database.prepare<[], string>(`SELECT key ${from}`).pluck(),
    keysOf: database.prepare<[string], string>(`SELECT key ${from} WHERE category = ?`).pluck(),
    here: database
      .prepare<[string], string>(`SELECT key ${from} WHERE category = ? AND here IS NOT NULL`)
      .pluck(),
    anyHere: database
      .prepare<[string], number>(`SELECT 1 ${from} WHERE category = ? AND here IS NOT NULL LIMIT 1`)
      .pluck(),
    categoryOf: database
      .prepare<[string], ConfigSyncCategory>(`SELECT category ${from} WHERE key = ?`)
      .pluck(),
    stateOf: database.prepare<[string], string>(`SELECT state ${from} WHERE key = ?`).pluck(),
    places: database.prepare<[], Pick<Row, 'category' | 'packs'>>(
      `SELECT DISTINCT category, packs ${from}`,
    ),
    keysIn: database
      .prepare<[string, string], string>(`SELECT key ${from} WHERE category = ? AND packs = ?`)
      .pluck(),
    put: database.prepare(`
      INSERT INTO sync_records (${columns}) VALUES (@key, @category, @state, @here, @packs, @asked)
      ON CONFLICT DO UPDATE SET state = excluded.state, here = excluded.here,
        packs = excluded.packs, asked = excluded.asked`),
    packs: database.prepare<[string, string]>('UPDATE sync_records SET packs = ? WHERE key = ?'),
    join: database.prepare<[string, string, string | null, string]>(
      'UPDATE sync_records SET state = ?, packs = ?, here = ? WHERE key = ?',
    ),
    published: database.prepare<[string, string, string]>(
      'UPDATE sync_records SET packs = ? WHERE key = ? AND state = ?',
    ),
    leave: database.prepare<[string]>(
      'UPDATE sync_records SET here = NULL, asked = NULL WHERE category = ?',
    ),
    forget: database.prepare("UPDATE sync_records SET packs = ''"),
    clear: database.prepare('DELETE FROM sync_records'),
    all: database.prepare<[], number>(`SELECT count(*) ${from}`).pluck(),
    ofCategory: database
      .prepare<[string], number>(`SELECT count(*) ${from} WHERE category = ?`)
      .pluck(),
  };
}
