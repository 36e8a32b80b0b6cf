import { closeSync, openSync } from 'node:fs';
import SqliteDatabase, { type Database } from 'better-sqlite3';
import { MIGRATIONS } from './migrations.ts';

/** Longer than a host-core that is told to end may take, so that its successor waits for it. */
const LOCK_WAIT_MS = 5000;

/** The store was written by a newer program. The desktop reads the message. */
export class SchemaTooNewError extends Error {
  override readonly name = 'SchemaTooNewError';

  constructor(found: number, supported: number) {
    super(`database schema version ${found} is newer than supported ${supported}`);
  }
}

/**
 * Makes a file that nobody else can read, if there is none. The log beside a database takes over
 * its mode.
 */
export const makePrivateFile = (file: string): void => closeSync(openSync(file, 'a', 0o600));

/**
 * Opens the store and brings it up to date. A commit is on disk when it returns; one process has
 * the store at a time.
 */
export function openDatabase(file: string, migrations: readonly string[] = MIGRATIONS): Database {
  const database = new SqliteDatabase(file, { timeout: LOCK_WAIT_MS });
  try {
    database.pragma('locking_mode = EXCLUSIVE');
    database.pragma('journal_mode = WAL');
    database.pragma('synchronous = FULL');
    database.pragma('foreign_keys = ON');
    migrate(database, migrations);
    return database;
  } catch (error) {
    database.close();
    const busy = error instanceof SqliteDatabase.SqliteError && error.code === 'SQLITE_BUSY';
    throw busy ? new Error(`another program has ${file} open`) : error;
  }
}

export function migrate(database: Database, migrations: readonly string[]) {
  const version = Number(database.pragma('user_version', { simple: true }));
  if (version > migrations.length) throw new SchemaTooNewError(version, migrations.length);
  migrations.slice(version).forEach((sql, index) => {
    database.transaction(() => {
      database.exec(sql);
      database.pragma(`user_version = ${version + index + 1}`);
    })();
  });
}
