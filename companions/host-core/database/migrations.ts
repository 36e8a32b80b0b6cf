/**
 * The steps that make the store's tables, in order; a store knows how many it has behind it.
 * Released steps never change: a change of the tables is a new step at the end.
 *
 * A session's messages lie side by side: the key of a message is the session's number and the
 * message's place in the transcript (see sessions/keys.ts), and the search index uses the same keys.
 *
 * The rescue of a damaged store copies whatever columns there are. A new one that holds JSON is to
 * be named in `JSON_COLUMNS` below.
 */
export const MIGRATIONS: readonly string[] = [
  `
  CREATE TABLE settings (
    name TEXT PRIMARY KEY,
    value TEXT NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE secrets (
    ref TEXT PRIMARY KEY,
    sealed BLOB NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE providers (
    id TEXT PRIMARY KEY,
    position INTEGER NOT NULL,
    enabled INTEGER NOT NULL,
    fields TEXT NOT NULL,
    known_models TEXT,
    updated_at TEXT NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE projects (
    id INTEGER PRIMARY KEY,
    key TEXT NOT NULL UNIQUE,
    path TEXT NOT NULL,
    name TEXT NOT NULL,
    memory TEXT,
    opened_at INTEGER NOT NULL,
    is_workspace INTEGER NOT NULL DEFAULT 0
  );

  CREATE TABLE project_groups (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    instructions TEXT NOT NULL DEFAULT '',
    memory TEXT,
    opened_at INTEGER NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE project_group_roots (
    key TEXT PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES project_groups (id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    position INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX project_group_roots_by_group ON project_group_roots (group_id, position);

  CREATE TABLE sessions (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    title TEXT NOT NULL,
    project INTEGER REFERENCES projects (id) ON DELETE CASCADE,
    mode TEXT NOT NULL,
    permission_mode TEXT NOT NULL,
    planning_state TEXT NOT NULL,
    provider_id TEXT,
    model_id TEXT,
    thinking_level TEXT,
    source TEXT NOT NULL,
    message_count INTEGER NOT NULL DEFAULT 0,
    indexed_count INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX unindexed_sessions ON sessions (number) WHERE indexed_count < message_count;
  CREATE INDEX sessions_by_project ON sessions (project);

  CREATE TABLE messages (
    key INTEGER PRIMARY KEY,
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    id TEXT NOT NULL,
    body TEXT NOT NULL,
    provisional INTEGER NOT NULL DEFAULT 0,
    UNIQUE (session, id)
  );

  CREATE VIRTUAL TABLE search USING fts5 (
    text,
    content = '',
    contentless_delete = 1,
    tokenize = 'unicode61 remove_diacritics 2',
    prefix = '1 2 3'
  );

  CREATE TABLE turns (
    id TEXT PRIMARY KEY,
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    provider_id TEXT NOT NULL,
    model_id TEXT NOT NULL,
    status TEXT NOT NULL,
    error_code TEXT,
    started_at TEXT NOT NULL,
    ended_at TEXT,
    snapshot TEXT
  ) WITHOUT ROWID;
  CREATE INDEX turns_by_session ON turns (session);
  CREATE INDEX running_turns ON turns (session) WHERE status = 'running';

  CREATE TABLE compactions (
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    number INTEGER NOT NULL,
    body TEXT NOT NULL,
    PRIMARY KEY (session, number)
  ) WITHOUT ROWID;

  CREATE TABLE revisions (
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    root_id TEXT NOT NULL,
    number INTEGER NOT NULL,
    prompt_id TEXT NOT NULL,
    messages TEXT,
    message_count INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (session, root_id, number)
  ) WITHOUT ROWID;

  CREATE TABLE queued_prompts (
    id TEXT PRIMARY KEY,
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    priority INTEGER,
    position INTEGER NOT NULL,
    body TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX queued_prompts_by_session ON queued_prompts (session);

  CREATE TABLE notifications (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    turn_id TEXT,
    error_code TEXT,
    created_at TEXT NOT NULL,
    read_at TEXT
  );
  CREATE INDEX notifications_by_session ON notifications (session);
  CREATE INDEX unread_notifications ON notifications (number) WHERE read_at IS NULL;

  CREATE TABLE proposals (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    session INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    turn_id TEXT NOT NULL,
    tool_call_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    status TEXT NOT NULL,
    title TEXT NOT NULL,
    question TEXT NOT NULL,
    plan TEXT NOT NULL,
    artifact TEXT NOT NULL,
    version INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    execution_id TEXT UNIQUE,
    execution_state TEXT,
    permission_mode TEXT
  );
  CREATE INDEX proposals_by_session ON proposals (session, number);
  CREATE INDEX open_proposals ON proposals (number)
    WHERE status = 'pending' OR execution_state IN ('queued', 'running');

  CREATE TABLE scheduled_tasks (
    id TEXT PRIMARY KEY,
    fields TEXT NOT NULL,
    enabled INTEGER NOT NULL,
    next_run_at INTEGER,
    created_at TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX due_tasks ON scheduled_tasks (next_run_at) WHERE enabled;

  CREATE TABLE scheduled_runs (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    task_id TEXT NOT NULL REFERENCES scheduled_tasks (id) ON DELETE CASCADE,
    session_id TEXT NOT NULL,
    status TEXT NOT NULL,
    error_code TEXT,
    started_at TEXT NOT NULL,
    finished_at TEXT
  );
  CREATE INDEX scheduled_runs_by_task ON scheduled_runs (task_id);

  CREATE TABLE collaboration_messages (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    plugin_id TEXT NOT NULL,
    source_session_id TEXT NOT NULL,
    source_title TEXT NOT NULL,
    source_turn_id TEXT,
    target INTEGER NOT NULL REFERENCES sessions (number) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    content TEXT NOT NULL,
    status TEXT NOT NULL,
    spawned INTEGER NOT NULL DEFAULT 0,
    idempotency_key TEXT,
    notify INTEGER NOT NULL DEFAULT 0,
    reply_to TEXT,
    turn_id TEXT,
    result TEXT,
    error TEXT,
    created_at TEXT NOT NULL,
    UNIQUE (plugin_id, source_session_id, idempotency_key)
  );
  CREATE INDEX collaboration_by_target ON collaboration_messages (target, number);
  CREATE INDEX collaboration_by_source ON collaboration_messages (source_session_id, number);
  CREATE INDEX collaboration_by_turn ON collaboration_messages (turn_id) WHERE turn_id IS NOT NULL;
  CREATE INDEX waiting_collaboration ON collaboration_messages (number) WHERE status = 'queued';

  CREATE TABLE token_usage (
    day TEXT NOT NULL,
    provider_id TEXT NOT NULL,
    model_id TEXT NOT NULL,
    turns INTEGER NOT NULL,
    input_tokens INTEGER NOT NULL,
    output_tokens INTEGER NOT NULL,
    total_tokens INTEGER NOT NULL,
    cache_read_tokens INTEGER NOT NULL,
    cache_write_tokens INTEGER NOT NULL,
    reasoning_tokens INTEGER NOT NULL,
    PRIMARY KEY (day, provider_id, model_id)
  ) WITHOUT ROWID;
  `,
  'ALTER TABLE proposals ADD COLUMN execution_turn_id TEXT',
  // The index had to be written anew with every message.
  'DROP INDEX unindexed_sessions',
  // Beside the body, so that those who show a message need not read it.
  'ALTER TABLE messages ADD COLUMN replay TEXT',
  `
  CREATE TABLE plugins (
    id TEXT PRIMARY KEY,
    fields TEXT NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE plugin_sessions (
    session INTEGER PRIMARY KEY REFERENCES sessions (number) ON DELETE CASCADE,
    plugin_id TEXT NOT NULL,
    source TEXT NOT NULL,
    external_id TEXT NOT NULL,
    UNIQUE (plugin_id, source, external_id)
  );

  ALTER TABLE turns ADD COLUMN usage TEXT;
  CREATE INDEX turns_by_end ON turns (ended_at, id);
  `,
  `
  CREATE TABLE items (
    kind TEXT NOT NULL,
    project TEXT NOT NULL,
    id TEXT NOT NULL,
    fields TEXT NOT NULL,
    PRIMARY KEY (kind, project, id)
  ) WITHOUT ROWID;
  `,
  `
  CREATE TABLE sync_records (
    key TEXT PRIMARY KEY,
    category TEXT NOT NULL,
    state TEXT NOT NULL,
    here TEXT,
    packs TEXT NOT NULL,
    asked TEXT
  ) WITHOUT ROWID;

  CREATE TABLE sync_projects (
    id TEXT PRIMARY KEY,
    project INTEGER UNIQUE REFERENCES projects (id) ON DELETE CASCADE,
    project_group TEXT UNIQUE REFERENCES project_groups (id) ON DELETE CASCADE
  ) WITHOUT ROWID;

  CREATE TABLE sync_vault (
    name TEXT PRIMARY KEY,
    value TEXT NOT NULL
  ) WITHOUT ROWID;
  `,
  `
  CREATE INDEX sync_records_by_packs ON sync_records (category, packs);
  CREATE INDEX sync_records_here ON sync_records (category) WHERE here IS NOT NULL;
  `,
  'ALTER TABLE collaboration_messages ADD COLUMN permission_mode TEXT',
  // Until now, forks were told by their first message, at the place 0.
  `
  ALTER TABLE sessions ADD COLUMN family INTEGER;
  UPDATE sessions SET family = alike.family
  FROM (
    SELECT s.number, MIN(s.number) OVER (PARTITION BY m.id) AS family
    FROM sessions s JOIN messages m ON m.key = s.number * 4194304
  ) alike
  WHERE alike.number = sessions.number AND alike.family < alike.number;
  CREATE INDEX sessions_by_family ON sessions (family) WHERE family IS NOT NULL;
  `,
  `
  CREATE TABLE sync_folders (
    key TEXT PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    path TEXT NOT NULL
  ) WITHOUT ROWID;
  INSERT OR IGNORE INTO sync_folders
    SELECT r.key, s.id, r.path FROM sync_projects s
      JOIN project_group_roots r ON r.group_id = s.project_group AND r.position = 0;
  INSERT OR IGNORE INTO sync_folders
    SELECT p.key, s.id, p.path FROM sync_projects s JOIN projects p ON p.id = s.project;
  DROP TABLE sync_projects;

  -- What belongs to a project is away from the moment that it is closed, and not deleted.
  CREATE TRIGGER sync_project_closed AFTER DELETE ON projects BEGIN
    UPDATE sync_records SET asked = json_set(coalesce(asked, '{}'), '$.isAway', json('true'))
    WHERE here IS NOT NULL AND key IN (
      SELECT kind.value || sync_folders.id FROM sync_folders, json_each('["memory:", "instructions:"]') kind
      WHERE sync_folders.key = OLD.key
    );
  END;
  `,
  `
  ALTER TABLE sync_folders ADD COLUMN project_group TEXT;
  UPDATE sync_folders SET project_group =
    (SELECT group_id FROM project_group_roots r WHERE r.key = sync_folders.key AND r.position = 0);
  `,
  // Older states that waited to be allowed were kept in the place of what others know.
  "UPDATE sync_records SET packs = '' WHERE packs = 'held'",
];

/**
 * The columns whose texts are parsed when they are read. A row is worth more than those that it can
 * do without, which are emptied when they are broken; without the others it is of no use.
 */
export const JSON_COLUMNS: Readonly<Record<string, 'needed' | 'dispensable'>> = {
  value: 'needed',
  fields: 'needed',
  body: 'needed',
  messages: 'needed',
  artifact: 'needed',
  known_models: 'dispensable',
  memory: 'dispensable',
  snapshot: 'dispensable',
  replay: 'dispensable',
  usage: 'dispensable',
};
