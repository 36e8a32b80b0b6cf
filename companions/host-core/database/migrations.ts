/**
 * The steps that make the store's tables, in order; a store knows how many it has behind it.
 * Released steps never change: a change of the tables is a new step at the end.
 */
export const MIGRATIONS: readonly string[] = [
  `
  CREATE TABLE settings (
    name TEXT PRIMARY KEY,
    value TEXT NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    project_path TEXT,
    mode TEXT NOT NULL DEFAULT 'agent',
    permission_mode TEXT NOT NULL DEFAULT 'ask',
    planning_state TEXT NOT NULL DEFAULT 'inactive',
    provider_id TEXT,
    model_id TEXT,
    thinking_level TEXT,
    source TEXT NOT NULL DEFAULT 'desktop',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX sessions_by_update ON sessions (updated_at DESC);
  `,
];
