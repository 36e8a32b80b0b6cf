import type { Database } from 'better-sqlite3';

/** A file before one change, so that the change can be taken back. */
export interface Snapshot {
  id: string;
  sessionId: string;
  /** The tool row that shows the change. */
  messageId: string;
  /** Absolute, with links followed. */
  path: string;
  /** Nothing for a file that the change made. */
  before: Buffer | null;
  /** Fingerprint of the content that the change left. */
  after: string;
  /** The topmost folder that the change made for the file. */
  madeFolder: string | null;
  /** "begun" stays when this program ends before it knows that the file is back. */
  rollback: 'begun' | 'done' | undefined;
}

export interface ReviewKeeper {
  /** Keeps a snapshot; false when it is too large to be kept. */
  keep(snapshot: Omit<Snapshot, 'rollback'>): boolean;
  find(snapshotId: string): Snapshot | undefined;
  /** Whether a later change of the file stands that has left it with the same content. */
  hasLater(snapshotId: string): boolean;
  /** Remembers that the change is being taken back. */
  begin(snapshotId: string): void;
  /** The change was not taken back after all. */
  giveUp(snapshotId: string): void;
  /** Remembers that the change is taken back, and lets its content go. */
  settle(snapshotId: string): void;
  /** Drops all that belongs to a session, or gives it to its heir. */
  forget(sessionId: string, heir?: string): void;
}

export interface ReviewLimits {
  snapshotBytes: number;
  totalBytes: number;
}

const LIMITS: ReviewLimits = { snapshotBytes: 8 * 1024 * 1024, totalBytes: 256 * 1024 * 1024 };

/** The numbers of the stored column. */
const ROLLBACKS = [undefined, 'done', 'begun'] as const;

/** The steps that make the tables of the reviews' own database. */
export const REVIEW_MIGRATIONS: readonly string[] = [
  `
  CREATE TABLE snapshots (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    session_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    path TEXT NOT NULL,
    after TEXT NOT NULL,
    made_folder TEXT,
    rolled_back INTEGER NOT NULL DEFAULT 0,
    size INTEGER NOT NULL,
    before BLOB
  );
  CREATE INDEX snapshots_by_session ON snapshots (session_id, size);
  `,
  'CREATE INDEX snapshots_by_outcome ON snapshots (after)',
];

interface Row {
  id: string;
  session_id: string;
  message_id: string;
  path: string;
  before: Buffer | null;
  after: string;
  made_folder: string | null;
  rolled_back: number;
}

/** The size of a row besides its content, so that many small changes are bounded too. */
const ROW_BYTES = 1024;

/** Keeps snapshots in a database of their own; the oldest go when they grow too large. */
export function createReviewKeeper(database: Database, limits = LIMITS): ReviewKeeper {
  const insert = database.prepare(
    `INSERT INTO snapshots (id, session_id, message_id, path, before, after, made_folder, size)
     VALUES (@id, @sessionId, @messageId, @path, @before, @after, @madeFolder, @size)`,
  );
  const select = database.prepare<[string], Row>('SELECT * FROM snapshots WHERE id = ?');
  const later = database.prepare(
    `SELECT 1 FROM snapshots AS later JOIN snapshots AS this USING (path, after)
     WHERE this.id = ? AND later.number > this.number AND later.rolled_back <> 1`,
  );
  const settle = database.prepare(
    'UPDATE snapshots SET rolled_back = 1, before = NULL, size = ? WHERE id = ?',
  );
  const mark = database.prepare('UPDATE snapshots SET rolled_back = ? WHERE id = ?');
  const handOver = database.prepare('UPDATE snapshots SET session_id = ? WHERE session_id = ?');
  const forget = database.prepare('DELETE FROM snapshots WHERE session_id = ?');
  const total = database.prepare('SELECT coalesce(sum(size), 0) FROM snapshots').pluck();
  const dropOldest = database
    .prepare(
      'DELETE FROM snapshots WHERE number = (SELECT min(number) FROM snapshots) RETURNING size',
    )
    .pluck();

  const keep = database.transaction((snapshot: Omit<Snapshot, 'rollback'>, size: number) => {
    insert.run({ ...snapshot, size });
    let excess = Number(total.get()) - limits.totalBytes;
    while (excess > 0) excess -= Number(dropOldest.get());
  });

  return {
    keep(snapshot) {
      const size = ROW_BYTES + (snapshot.before?.length ?? 0);
      if (size > limits.snapshotBytes) return false;
      keep(snapshot, size);
      return true;
    },
    find(snapshotId) {
      const row = select.get(snapshotId);
      return (
        row && {
          id: row.id,
          sessionId: row.session_id,
          messageId: row.message_id,
          path: row.path,
          before: row.before,
          after: row.after,
          madeFolder: row.made_folder,
          rollback: ROLLBACKS[row.rolled_back],
        }
      );
    },
    hasLater: (snapshotId) => later.get(snapshotId) !== undefined,
    begin: (snapshotId) => void mark.run(ROLLBACKS.indexOf('begun'), snapshotId),
    giveUp: (snapshotId) => void mark.run(ROLLBACKS.indexOf(undefined), snapshotId),
    settle: (snapshotId) => void settle.run(ROW_BYTES, snapshotId),
    forget(sessionId, heir) {
      if (heir) handOver.run(heir, sessionId);
      else forget.run(sessionId);
    },
  };
}
