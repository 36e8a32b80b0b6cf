/*
 * Keeps a bounded list of notifications about sessions in the database and answers the requests
 * that list them, mark them read or clear them. Host code calls `add`, which stores a row and
 * hands back the record; the handlers work on the same table through statements prepared once per
 * inbox. Nothing is cached in memory, so a listing shows what the table holds at that moment.
 * Whether an entry counts as unread depends only on `read_at` being NULL.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { NotificationRecord } from '#shared/host';
import type { Core } from '../core.ts';
import { present } from '../database/rows.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { id, limit } from '../server/params.ts';
import type { SessionRow } from '../sessions/sessions.ts';

export interface Inbox {
  add(
    session: SessionRow,
    entry: Pick<NotificationRecord, 'kind' | 'turnId' | 'errorCode'>,
  ): NotificationRecord;
  handlers: StoreHandlers<
    | 'notification.list'
    | 'notification.markRead'
    | 'notification.markAllRead'
    | 'notification.clear'
  >;
}

interface NotificationRow {
  id: string;
  kind: NotificationRecord['kind'];
  sessionId: string;
  sessionTitle: string;
  turnId: string | null;
  errorCode: string | null;
  createdAt: string;
  readAt: string | null;
}

/** Older entries make room for new ones. */
const CAPACITY = 1000;

export function createInbox({ database, now }: Core): Inbox {
  const insert = database.prepare(`
    INSERT INTO notifications (id, session, kind, turn_id, error_code, created_at)
    VALUES (@id, @session, @kind, @turnId, @errorCode, @createdAt)`);
  const trim = database.prepare<[number]>('DELETE FROM notifications WHERE number <= ?');
  // The join drops entries whose session has no row, and takes the title as it is now, not as it
  // was when the entry was added.
  const list = database.prepare<[number], NotificationRow>(`
    SELECT n.id, n.kind, s.id AS sessionId, s.title AS sessionTitle, n.turn_id AS turnId,
      n.error_code AS errorCode, n.created_at AS createdAt, n.read_at AS readAt
    FROM notifications n JOIN sessions s ON s.number = n.session
    ORDER BY n.number DESC LIMIT ?`);
  // Counts the whole table, so the number can exceed the entries that a limited list returns.
  const unread = database.prepare<[], { unreadCount: number }>(
    'SELECT count(*) AS unreadCount FROM notifications WHERE read_at IS NULL',
  );
  // The NULL check keeps the time of the first reading when an entry is marked again.
  const read = database.prepare<[string, string]>(
    'UPDATE notifications SET read_at = ? WHERE id = ? AND read_at IS NULL',
  );
  const readAll = database.prepare<[string]>(
    'UPDATE notifications SET read_at = ? WHERE read_at IS NULL',
  );
  const clear = database.prepare('DELETE FROM notifications');
  // Has to run before the insert in `add`: it goes by the turn alone and would delete the new row
  // too.
  const forgetTurn = database.prepare<[string]>('DELETE FROM notifications WHERE turn_id = ?');

  return {
    add(session, { kind, turnId, errorCode }) {
      // A turn that was cut off may still tell how it ended.
      if (turnId) forgetTurn.run(turnId);
      const entry = { id: randomUUID(), kind, turnId, errorCode, createdAt: now().toISOString() };
      const { lastInsertRowid } = insert.run({
        ...entry,
        session: session.number,
        turnId: turnId ?? null,
        errorCode: errorCode ?? null,
      });
      // After row 1500, numbers up to 500 go and 501 to 1500 may stay; up to row 1000 the bound is
      // zero or less and nothing goes.
      trim.run(Number(lastInsertRowid) - CAPACITY);
      return { ...entry, sessionId: session.id, sessionTitle: session.title };
    },
    handlers: {
      'notification.list': accept(z.object({ limit: limit.default(200) }), ({ limit }) => ({
        notifications: list.all(limit).map(present),
        unreadCount: unread.get()?.unreadCount ?? 0,
      })),
      'notification.markRead': accept(z.object({ id }), ({ id }) => {
        read.run(now().toISOString(), id);
        return { ok: true };
      }),
      'notification.markAllRead': () => {
        readAll.run(now().toISOString());
        return { ok: true };
      },
      'notification.clear': () => {
        clear.run();
        return { ok: true };
      },
    },
  };
}
