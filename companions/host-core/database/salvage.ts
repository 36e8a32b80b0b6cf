import { randomUUID } from 'node:crypto';
import SqliteDatabase, { type Database } from 'better-sqlite3';
import type { TranscriptMessage } from '#shared/chat';
import { cutText } from '#shared/values';
import { messageKey, sessionOf } from '../sessions/keys.ts';
import { isDamage } from './damage.ts';
import { JSON_COLUMNS, MIGRATIONS } from './migrations.ts';
import { makePrivateFile, migrate } from './open.ts';
import { rowsInPages } from './pages.ts';

const TITLE_CHARACTERS = 60;

interface Column {
  name: string;
  notnull: number;
  /** The column's default, as SQL. */
  dflt_value: string | null;
  /** Its place in the key, from 1. */
  pk: number;
}

interface Reference {
  table: string;
  from: string;
  to: string;
}

/**
 * Copies what can still be read of a damaged store into a new file. Messages that have lost their
 * session get a new one. The search index is made anew when the store is next opened.
 */
export function salvage(
  damaged: string,
  target: string,
  migrations: readonly string[] = MIGRATIONS,
): void {
  makePrivateFile(target);
  const from = new SqliteDatabase(damaged, { readonly: true });
  const to = new SqliteDatabase(target);
  try {
    // The new file is used only once it is whole, so it needs no safe journal.
    to.pragma('journal_mode = MEMORY');
    to.pragma('foreign_keys = OFF');
    const legible = unlessDamaged(() => {
      // Else a file that ends before its time is not looked into at all.
      from.unsafeMode();
      from.pragma('writable_schema = ON');
      return {
        version: Number(from.pragma('user_version', { simple: true })),
        tables: tablesOf(from),
      };
    });
    migrate(to, migrations.slice(0, legible?.version || migrations.length));
    to.transaction(() => {
      const lost = (legible?.tables ?? []).filter((table) => !copyRows(from, to, table));
      if (!legible || lost.includes('messages')) {
        copyStrayMessages(damaged, to, !legible || lost.includes('sessions'));
      }
      adoptMessages(to);
      countMessages(to);
      for (const table of tablesOf(to)) dropOrphans(to, table);
    })();
  } finally {
    from.close();
    to.close();
  }
}

function unlessDamaged<Answer>(read: () => Answer): Answer | undefined {
  try {
    return read();
  } catch (error) {
    if (isDamage(error)) return undefined;
    throw error;
  }
}

/**
 * Without the tables of SQLite and of the search index. Nor does a rescued store know what it had in
 * common with other devices: what is lost here would else be deleted there.
 */
const tablesOf = (database: Database) =>
  database
    .prepare<[], string>(
      `SELECT name FROM sqlite_schema
       WHERE type = 'table' AND name NOT GLOB 'search*' AND name NOT GLOB 'sqlite_*'
         AND name NOT GLOB 'sync_*'`,
    )
    .pluck()
    .all();

const columnsOf = (database: Database, table: string) =>
  database.pragma(`table_info(${table})`) as Column[];

/** Takes up a row by the names of its columns, unless there is one with its key. */
function insertInto(database: Database, table: string, columns: readonly Column[]) {
  const values = columns.map(({ name, notnull, dflt_value }) => {
    if (JSON_COLUMNS[name] === 'dispensable') return `iif(json_valid(@${name}), @${name}, NULL)`;
    return notnull && dflt_value !== null ? `ifnull(@${name}, ${dflt_value})` : `@${name}`;
  });
  return database.prepare<[object]>(
    `INSERT OR IGNORE INTO ${table} (${columns.map(({ name }) => name)}) VALUES (${values})`,
  );
}

/** Copies a table from its beginning to the damage, and then from its end. True for all of it. */
function copyRows(from: Database, to: Database, table: string): boolean {
  const columns = columnsOf(to, table);
  const names = columns.map(({ name }) => name);
  const insert = insertInto(to, table, columns);
  const isWhole = names
    .filter((name) => JSON_COLUMNS[name] === 'needed')
    .map((name) => ` AND ifnull(json_valid(${name}), true)`);
  const key = columns.filter(({ pk }) => pk > 0).sort((a, b) => a.pk - b.pk);
  const copy = (direction: 'ASC' | 'DESC') => {
    const order = key.map(({ name }) => `${name} ${direction}`);
    const rows = from.prepare(
      `SELECT ${names} FROM ${table} NOT INDEXED WHERE true${isWhole.join('')} ORDER BY ${order}`,
    );
    for (const row of rows.iterate()) insert.run(row as object);
    return true;
  };
  if (unlessDamaged(() => copy('ASC'))) return true;
  unlessDamaged(() => copy('DESC'));
  return false;
}

/**
 * Finds messages that the damage has cut off from their table. They may have been deleted with
 * their session: they come back only when it cannot be told which sessions there were.
 */
function copyStrayMessages(damaged: string, to: Database, ofAnySession: boolean): void {
  const columns = columnsOf(to, 'messages');
  const insert = insertInto(to, 'messages', columns);
  const isKnown = to.prepare<[number]>('SELECT 1 FROM sessions WHERE number = ?');
  for (const { rowid, values } of rowsInPages(damaged)) {
    // A row ends early when it is older than the last columns.
    const row = Object.fromEntries(columns.map(({ name }, index) => [name, values[index] ?? null]));
    const { key, session, id, body } = row;
    if (key !== null || session !== sessionOf(rowid)) continue;
    if (typeof id !== 'string' || typeof body !== 'string' || !isMessage(body, id)) continue;
    if (ofAnySession || isKnown.get(session)) insert.run({ ...row, key: rowid });
  }
}

function isMessage(body: string, id: string): boolean {
  try {
    return JSON.parse(body).id === id;
  } catch {
    return false;
  }
}

/** Gives messages without a session a new one. */
function adoptMessages(database: Database): void {
  const orphans = database
    .prepare<[], number>(
      'SELECT DISTINCT session FROM messages WHERE session NOT IN (SELECT number FROM sessions)',
    )
    .pluck();
  const messages = database.prepare<[number], { body: string }>(
    'SELECT body FROM messages WHERE session = ? ORDER BY key',
  );
  const insert = database.prepare(`
    INSERT INTO sessions (number, id, title, mode, permission_mode, planning_state, source,
      created_at, updated_at)
    VALUES (@number, @id, @title, 'agent', 'ask', 'inactive', 'desktop', @createdAt, @updatedAt)`);
  for (const number of orphans.all()) {
    const known: TranscriptMessage[] = messages.all(number).map(({ body }) => JSON.parse(body));
    const prompt = known.find(({ role }) => role === 'user') ?? known[0];
    insert.run({
      number,
      id: randomUUID(),
      title: cutText(prompt?.content.trim() ?? '', TITLE_CHARACTERS) || '…',
      createdAt: known[0]?.createdAt,
      updatedAt: known.at(-1)?.createdAt,
    });
  }
}

/** Closes the gaps that lost messages have left, as the place of a message is its position. */
function countMessages(database: Database): void {
  const keys = database
    .prepare<[number], number>('SELECT key FROM messages WHERE session = ? ORDER BY key')
    .pluck();
  const move = database.prepare<[number, number]>('UPDATE messages SET key = ? WHERE key = ?');
  const count = database.prepare<[number, number]>(
    'UPDATE sessions SET message_count = ?, indexed_count = 0 WHERE number = ?',
  );
  for (const session of database.prepare<[], number>('SELECT number FROM sessions').pluck().all()) {
    const found = keys.all(session);
    found.forEach((key, position) => {
      const place = messageKey(session, position);
      if (key !== place) move.run(place, key);
    });
    count.run(found.length, session);
  }
}

/** Drops what belonged to something that is lost. A session stays, without its project. */
function dropOrphans(database: Database, table: string): void {
  for (const { table: owner, from, to } of database.pragma(
    `foreign_key_list(${table})`,
  ) as Reference[]) {
    const isOrphan = `WHERE ${from} IS NOT NULL AND ${from} NOT IN (SELECT ${to} FROM ${owner})`;
    database.exec(
      table === 'sessions'
        ? `UPDATE sessions SET ${from} = NULL ${isOrphan}`
        : `DELETE FROM ${table} ${isOrphan}`,
    );
  }
}
