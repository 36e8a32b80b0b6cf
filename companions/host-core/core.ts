import type { Database } from 'better-sqlite3';
import type { Notify } from './server/server.ts';

/** The collaborators that every part of the store shares. */
export interface Core {
  database: Database;
  dataDir: string;
  now(): Date;
  notify: Notify;
}
