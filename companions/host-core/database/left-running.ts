import type { Database } from 'better-sqlite3';

/** Tables of things that run, by the column that says so. */
const STATUS = {
  turns: 'status',
  scheduled_runs: 'status',
  collaboration_messages: 'status',
  proposals: 'execution_state',
} as const;

/**
 * Ids of what a stopped program has left running. Read when this one starts: whatever begins later
 * has somebody who ends it, also while the ends of these cannot be written yet.
 */
export const leftRunning = (database: Database, table: keyof typeof STATUS): string[] =>
  database
    .prepare<[], string>(`SELECT id FROM ${table} WHERE ${STATUS[table]} = 'running'`)
    .pluck()
    .all();
