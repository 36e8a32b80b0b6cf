import type { Database } from 'better-sqlite3';
import type { Notify } from './server/server.ts';

/** What every part of the store works with. */
export interface Core {
  database: Database;
  dataDir: string;
  now(): Date;
  notify: Notify;
}
