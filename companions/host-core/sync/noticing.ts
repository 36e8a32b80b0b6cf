import type { Database } from 'better-sqlite3';

const TABLES = [
  'settings',
  'providers',
  'secrets',
  'projects',
  'project_groups',
  'scheduled_tasks',
  'plugins',
  'items',
];
const FUNCTION = 'sync_noticed';

/**
 * Tells whenever something that may be shared was written to the store, whoever did it. Ends with
 * the connection: the file knows nothing of it.
 */
export function noticeChanges(database: Database, tell: () => void): void {
  database.function(FUNCTION, { directOnly: false }, () => {
    tell();
    return null;
  });
  for (const table of TABLES) {
    for (const event of ['INSERT', 'UPDATE', 'DELETE']) {
      database.exec(`
        CREATE TEMP TRIGGER ${FUNCTION}_${table}_${event} AFTER ${event} ON main.${table}
        BEGIN SELECT ${FUNCTION}(); END`);
    }
  }
}
