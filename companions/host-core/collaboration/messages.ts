/*
 * Stores the messages between sessions in one table and reads them back as rows that a single
 * SELECT shapes. A message is inserted as queued, becomes running when start ties it to a turn,
 * and gets its final status, reply and error from end. Those two updates check no earlier status,
 * so callers must; withdrawing a notice touches queued rows only. Ids of running messages are read
 * once at creation, which tells those left by an earlier process from later ones.
 */
import { randomUUID } from 'node:crypto';
import type { PermissionMode } from '#shared/chat';
import type { CollaborationMessage } from '#shared/host';
import type { Core } from '../core.ts';
import { leftRunning } from '../database/left-running.ts';
import { type Present, present } from '../database/rows.ts';

export interface MessageRow {
  /** Order of arrival. */
  number: number;
  id: string;
  pluginId: string;
  sourceSessionId: string;
  /**
   * As it was when the message was sent; nothing here updates it later.
   */
  sourceTitle: string;
  sourceTurnId: string | null;
  permissionMode: PermissionMode | null;
  /**
   * Read from the joined sessions row; the table itself holds the session's number.
   */
  targetSessionId: string;
  kind: CollaborationMessage['kind'];
  content: string;
  status: CollaborationMessage['status'];
  /** Whether the target was created for this message. */
  spawned: number;
  /**
   * Null for a completion notice, which is queued without a key.
   */
  idempotencyKey: string | null;
  /**
   * 0 or 1 in the table; collaborationRecord makes a boolean of it for callers.
   */
  notifyOnCompletion: number;
  /**
   * For a completion notice, the message whose end it reports.
   */
  replyToMessageId: string | null;
  /**
   * Set by start and kept after the end, so ofTurn finds ended messages too.
   */
  turnId: string | null;
  result: string | null;
  error: string | null;
  createdAt: string;
}

export type NewMessage = Pick<
  MessageRow,
  'pluginId' | 'sourceSessionId' | 'sourceTitle' | 'kind' | 'content'
> &
  Partial<
    Pick<
      MessageRow,
      | 'sourceTurnId'
      | 'permissionMode'
      | 'spawned'
      | 'idempotencyKey'
      | 'notifyOnCompletion'
      | 'replyToMessageId'
    >
  >;

type End = Pick<MessageRow, 'status'> & Partial<Pick<MessageRow, 'result' | 'error'>>;

/** The messages between sessions, as they are stored. */
export interface CollaborationMessages {
  find(id: string): MessageRow | undefined;
  /** The message that was sent with this key, if one was. */
  sent(pluginId: string, sourceSessionId: string, idempotencyKey: string): MessageRow | undefined;
  insert(target: number, message: NewMessage): MessageRow;
  /** Hands a queued message to a turn. */
  start(id: string, turnId: string): void;
  end(id: string, end: End): void;
  /** Takes back what was told of a message's end, unless a turn works on it already. */
  withdrawNotice(id: string): void;
  /** Messages whose turns still ran when an earlier program was stopped. */
  leftRunning(): MessageRow[];
  /** Received by a session, newest first. */
  received(target: number, limit: number): MessageRow[];
  /** Sent by a session, newest first. */
  sentBy(sessionId: string, limit: number): MessageRow[];
  /** The first tasks of sessions that a session created, newest first. */
  spawnedBy(sessionId: string, limit: number): MessageRow[];
  /** The message that a session was created for. */
  originOf(target: number): MessageRow | undefined;
  /** Of a session: queued or running. */
  unfinished(target: number): MessageRow[];
  ofTurn(turnId: string): MessageRow[];
  /** All that wait for a turn, oldest first. */
  queued(): MessageRow[];
}

/**
 * The inner join hides messages whose target session is gone from every read built on this. The
 * sender is not joined, so its session may be missing without hiding the message.
 */
const SELECT = `
  SELECT m.number, m.id, m.plugin_id AS pluginId, m.source_session_id AS sourceSessionId,
    m.source_title AS sourceTitle, m.source_turn_id AS sourceTurnId,
    m.permission_mode AS permissionMode, s.id AS targetSessionId,
    m.kind, m.content, m.status, m.spawned, m.idempotency_key AS idempotencyKey,
    m.notify AS notifyOnCompletion, m.reply_to AS replyToMessageId, m.turn_id AS turnId,
    m.result, m.error, m.created_at AS createdAt
  FROM collaboration_messages m JOIN sessions s ON s.number = m.target`;

export function createCollaborationMessages({ database, now }: Core): CollaborationMessages {
  const byId = database.prepare<[string], MessageRow>(`${SELECT} WHERE m.id = ?`);
  const byKey = database.prepare<[string, string, string], MessageRow>(
    `${SELECT} WHERE m.plugin_id = ? AND m.source_session_id = ? AND m.idempotency_key = ?`,
  );
  // Sorted by number and not by time, so messages of the same millisecond, or a clock set back, do
  // not upset the order.
  const received = database.prepare<[number, number], MessageRow>(
    `${SELECT} WHERE m.target = ? ORDER BY m.number DESC LIMIT ?`,
  );
  const sentBy = database.prepare<[string, number], MessageRow>(
    `${SELECT} WHERE m.source_session_id = ? ORDER BY m.number DESC LIMIT ?`,
  );
  const spawnedBy = database.prepare<[string, number], MessageRow>(
    `${SELECT} WHERE m.source_session_id = ? AND m.spawned ORDER BY m.number DESC LIMIT ?`,
  );
  const originOf = database.prepare<[number], MessageRow>(
    `${SELECT} WHERE m.target = ? AND m.spawned ORDER BY m.number LIMIT 1`,
  );
  // Oldest first, unlike received: the overview takes the first row as the current task.
  const unfinished = database.prepare<[number], MessageRow>(
    `${SELECT} WHERE m.target = ? AND m.status IN ('queued', 'running') ORDER BY m.number`,
  );
  const ofTurn = database.prepare<[string], MessageRow>(`${SELECT} WHERE m.turn_id = ?`);
  const queued = database.prepare<[], MessageRow>(
    `${SELECT} WHERE m.status = 'queued' ORDER BY m.number`,
  );
  // The status is fixed to 'queued' in the statement, so a caller cannot store a message as
  // already running.
  const insert = database.prepare(`
    INSERT INTO collaboration_messages (id, plugin_id, source_session_id, source_title,
      source_turn_id, permission_mode, target, kind, content, status, spawned, idempotency_key, notify, reply_to,
      created_at)
    VALUES (@id, @pluginId, @sourceSessionId, @sourceTitle, @sourceTurnId, @permissionMode, @target, @kind,
      @content, 'queued', @spawned, @idempotencyKey, @notifyOnCompletion, @replyToMessageId,
      @createdAt)`);
  // Takes the turn id first and the message id second, the reverse of start's own parameters. Both
  // are strings, so the type check would not notice a mix-up.
  const start = database.prepare<[string, string]>(
    "UPDATE collaboration_messages SET status = 'running', turn_id = ? WHERE id = ?",
  );
  const end = database.prepare(
    'UPDATE collaboration_messages SET status = @status, result = @result, error = @error WHERE id = @id',
  );
  // A notice that a turn has already begun with is running, and stays.
  const withdraw = database.prepare<[string]>(`
    UPDATE collaboration_messages SET status = 'cancelled'
    WHERE reply_to = ? AND status = 'queued'`);
  const left = leftRunning(database, 'collaboration_messages');

  return {
    find: (id) => byId.get(id),
    sent: (pluginId, sourceSessionId, key) => byKey.get(pluginId, sourceSessionId, key),
    insert(target, message) {
      const id = randomUUID();
      // The statement needs a value for each of its named parameters, hence the defaults. What
      // follows the spread wins over anything in the message, so id and time are not the caller's
      // to set.
      insert.run({
        sourceTurnId: null,
        permissionMode: null,
        spawned: 0,
        idempotencyKey: null,
        notifyOnCompletion: 0,
        replyToMessageId: null,
        ...message,
        id,
        target,
        createdAt: now().toISOString(),
      });
      // Read back because the database gives the number and the join gives the target's id. If the
      // join finds no target, the error below is thrown.
      const row = byId.get(id);
      if (!row) throw new Error('the message was not stored');
      return row;
    },
    start: (id, turnId) => start.run(turnId, id),
    // What is left out is written as null, so ending with a status alone also clears result and
    // error.
    end: (id, { status, result = null, error = null }) => end.run({ id, status, result, error }),
    withdrawNotice: (id) => void withdraw.run(id),
    // Rows are read anew at each call. Of three ids noted at creation, one that has ended since
    // and one whose session was deleted drop out, and one is answered.
    leftRunning: () =>
      left.flatMap((id) => byId.get(id) ?? []).filter(({ status }) => status === 'running'),
    received: (target, limit) => received.all(target, limit),
    sentBy: (sessionId, limit) => sentBy.all(sessionId, limit),
    spawnedBy: (sessionId, limit) => spawnedBy.all(sessionId, limit),
    originOf: (target) => originOf.get(target),
    unfinished: (target) => unfinished.all(target),
    ofTurn: (turnId) => ofTurn.all(turnId),
    queued: () => queued.all(),
  };
}

/** The message as callers see it. */
export function collaborationRecord({
  number: _number,
  spawned: _spawned,
  notifyOnCompletion,
  ...row
}: MessageRow): Present<Omit<MessageRow, 'number' | 'spawned' | 'notifyOnCompletion'>> & {
  notifyOnCompletion: boolean;
} {
  return { ...present(row), notifyOnCompletion: notifyOnCompletion === 1 };
}
