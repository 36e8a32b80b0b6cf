/*
 * Keeps the summaries of a session as JSON in numbered rows and turns them back into records on
 * reading. `prune` and `copy` check them against the messages table, so the transcript has to be
 * changed first: into a session that is still empty, `copy` would bring no summary that names a
 * last message.
 */
import { randomUUID } from 'node:crypto';
import type { CompactionRecord } from '#shared/chat';
import type { Core } from '../core.ts';

/** The summaries of a session's context, oldest first. */
export interface Compactions {
  list(session: number): CompactionRecord[];
  add(session: number, record: Partial<CompactionRecord>): CompactionRecord;
  /** Drops those that stand for messages which the transcript no longer has. */
  prune(session: number): void;
  /** Gives another session those that hold for its transcript too. */
  copy(from: number, to: number): void;
}

export function createCompactions({ database, now }: Core): Compactions {
  const list = database.prepare<[number], { number: number; body: string }>(
    'SELECT number, body FROM compactions WHERE session = ? ORDER BY number',
  );
  const insert = database.prepare<[number, number, string]>(
    'INSERT INTO compactions (session, number, body) VALUES (?, ?, ?)',
  );
  // A summary without `throughMessageId` names no message to check, and stays.
  const prune = database.prepare<[number]>(`
    DELETE FROM compactions WHERE session = ? AND body ->> 'throughMessageId' IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM messages
        WHERE messages.session = compactions.session
          AND messages.id = compactions.body ->> 'throughMessageId')`);

  const copy = database.prepare<[number, number]>(
    'INSERT INTO compactions SELECT ?, number, body FROM compactions WHERE session = ?',
  );

  return {
    list: (session) => list.all(session).map(({ body }) => JSON.parse(body)),
    add(session, record) {
      // One above the highest number left, or 1 for the first. With 1, 2 and 3 stored and 3
      // pruned, the next is 3 again.
      const number = (list.all(session).at(-1)?.number ?? 0) + 1;
      // What the record brings along wins over the id, time and generation set here.
      const stored = {
        id: randomUUID(),
        createdAt: now().toISOString(),
        ...record,
        details: { generation: number, ...record.details },
      };
      insert.run(session, number, JSON.stringify(stored));
      return stored;
    },
    prune: (session) => prune.run(session),
    copy(from, to) {
      copy.run(to, from);
      prune.run(to);
    },
  };
}
