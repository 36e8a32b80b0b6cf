import { existsSync, renameSync, rmSync, statSync } from 'node:fs';
import SqliteDatabase from 'better-sqlite3';
import { messageOf } from '#shared/errors';

/** Whether SQLite says that a file is no database, or no longer a whole one. */
export const isDamage = (error: unknown): boolean =>
  error instanceof SqliteDatabase.SqliteError && /^SQLITE_(?:CORRUPT|NOTADB)/.test(error.code);

/** The store cannot be read as it is. The desktop reads the message. */
export class StoreDamagedError extends Error {
  override readonly name = 'StoreDamagedError';

  constructor(file: string, cause: unknown) {
    super(`the store "${file}" is damaged: ${messageOf(cause)}`);
  }
}

function unusedName(name: string): string {
  for (let number = 1; ; number += 1) {
    const tried = number === 1 ? name : `${name}-${number}`;
    if (!existsSync(tried) && !existsSync(`${tried}-wal`)) return tried;
  }
}

/**
 * Gives a damaged database another name, and answers that. Its log goes first, as it holds the
 * newest pages: the next database of the old name would take it for its own.
 */
export function setAside(file: string): string {
  const aside = unusedName(`${file}.damaged`);
  rmSync(`${file}-shm`, { force: true });
  const log = statSync(`${file}-wal`, { throwIfNoEntry: false });
  if (log?.size) renameSync(`${file}-wal`, `${aside}-wal`);
  else rmSync(`${file}-wal`, { force: true });
  renameSync(file, aside);
  return aside;
}
