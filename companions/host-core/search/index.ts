import type { Database } from 'better-sqlite3';
import { separated } from './words.ts';

/** Which messages and titles hold which words. Its keys are those of the messages. */
export interface SearchIndex {
  /** Takes the place of what the key had before. */
  put(key: number, text: string): void;
  /** Forgets the keys from `from` up to, not including, `to`. */
  remove(from: number, to: number): void;
}

export function createSearchIndex(database: Database): SearchIndex {
  const put = database.prepare<[number, string]>(
    'INSERT OR REPLACE INTO search (rowid, text) VALUES (?, ?)',
  );
  const remove = database.prepare<[number, number]>(
    'DELETE FROM search WHERE rowid >= ? AND rowid < ?',
  );
  return {
    put: (key, text) => put.run(key, separated(text)),
    remove: (from, to) => remove.run(from, to),
  };
}
