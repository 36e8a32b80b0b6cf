import { basename } from 'node:path';
import { inCallOrder, type TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { cutLevels, cutText } from '#shared/values';
import type { Core } from '../core.ts';
import type { Indexing } from '../search/indexing.ts';
import { MAX_MESSAGES, messageKey, positionOf } from './keys.ts';

export interface AppendOptions {
  turnId?: string;
  /** Take the place of a stored message with the same id. */
  replace?: boolean;
  /** The last that is known of an unfinished reply: the reply itself may still come. */
  provisional?: boolean;
}

export interface Page {
  messages: TranscriptMessage[];
  /** Position of the first message; later than asked for when the page would be too long. */
  start: number;
  /** Whether texts were cut. */
  limited: boolean;
}

/** A message as it lies in its table. */
export interface StoredMessage {
  body: string;
  /** How the agent's model wants to see a reply again. */
  replay: string | null;
}

/**
 * SQL for a member of a stored message. A message that is too deep for the database, as earlier
 * versions stored them, has none: one such must not keep the others from being read.
 */
export const memberOfBody = (path: string) => `iif(json_valid(body), body ->> '${path}', NULL)`;

/** The message with all that is stored of it. */
export const wholeMessage = ({ body, replay }: StoredMessage): TranscriptMessage => ({
  ...JSON.parse(body),
  ...(replay && { replay: JSON.parse(replay) }),
});

/** What a call or a reply holds too deep for the database to look into is not kept. */
const written = (value: object) => JSON.stringify(cutLevels(value));

const stored = ({ replay, ...message }: TranscriptMessage): StoredMessage => ({
  body: written(message),
  replay: replay ? written(replay) : null,
});

/** The messages of the sessions, each at its position. */
export interface Transcript {
  /** Fails in the words of the database when the session is gone or the id is taken. */
  append(sessionId: string, message: TranscriptMessage, options?: AppendOptions): void;
  /** The messages from `from` up to, not including, `to`, as people see them: without replays. */
  read(session: number, from: number, to: number, textLimit?: number): Page;
  /** All messages from a position on. */
  tail(session: number, from: number): TranscriptMessage[];
  position(session: number, messageId: string): number | undefined;
  /** Whether the message is stored as it is to stay, and not only what was last known of it. */
  isFinal(session: number, messageId: string): boolean;
  message(session: number, messageId: string): TranscriptMessage | undefined;
  /** Whether a prompt of the session came with the stored file of this name. */
  hasAttachment(session: number, name: string): boolean;
  /** Puts other messages in the place of those from a position on; `at` is the time of that. */
  rewrite(session: number, from: number, messages: readonly TranscriptMessage[], at?: string): void;
  /** Changes a stored message, but never its replay; nothing happens when it is gone. */
  update(session: number, message: TranscriptMessage): void;
}

/** Characters of stored messages that one answer carries, so that it fits into a line. */
export const PAGE_CHARACTERS = 24 * 1024 * 1024;

/** The stored message with its long texts cut, and whether there were any. */
function shortened(body: string, limit: number): { message: TranscriptMessage; cut: boolean } {
  let cut = false;
  const message = JSON.parse(body, (_, value) => {
    if (typeof value !== 'string' || value.length <= limit) return value;
    cut = true;
    return cutText(value, limit);
  });
  return { message, cut };
}

export function createTranscript({ database, now }: Core, indexing: Indexing): Transcript {
  const grow = database.prepare<[string, string], { number: number; position: number }>(`
    UPDATE sessions SET message_count = message_count + 1, updated_at = ?
    WHERE id = ? RETURNING number, message_count - 1 AS position`);
  const shrink = database.prepare<[number]>(
    'UPDATE sessions SET message_count = message_count - 1 WHERE number = ?',
  );
  const resize = database.prepare<[number, string, number]>(
    'UPDATE sessions SET message_count = ?, updated_at = ? WHERE number = ?',
  );
  /** Has the search index read anew from a position on. */
  const forgetFrom = database.prepare<[number, number]>(
    'UPDATE sessions SET indexed_count = min(indexed_count, ?) WHERE number = ?',
  );
  const turnOf = database.prepare<[string, number]>(
    'SELECT 1 FROM turns WHERE id = ? AND session = ?',
  );
  const insert = database.prepare<
    StoredMessage & Record<'key' | 'session' | 'provisional', number> & { id: string }
  >(`
    INSERT OR IGNORE INTO messages (key, session, id, body, replay, provisional)
    VALUES (@key, @session, @id, @body, @replay, @provisional)`);
  const find = database.prepare<
    [number, string],
    { key: number; provisional: number; body: string }
  >('SELECT key, provisional, body FROM messages WHERE session = ? AND id = ?');
  const change = database.prepare<StoredMessage & Record<'key' | 'provisional', number>>(`
    UPDATE messages
    SET body = @body, replay = coalesce(@replay, replay), provisional = @provisional
    WHERE key = @key`);
  const backwards = database.prepare<[number, number], { body: string }>(
    'SELECT body FROM messages WHERE key >= ? AND key < ? ORDER BY key DESC',
  );
  const onwards = database.prepare<[number, number], StoredMessage>(
    'SELECT body, replay FROM messages WHERE key >= ? AND key < ? ORDER BY key',
  );
  const naming = database.prepare<[number, number, string], { body: string }>(
    'SELECT body FROM messages WHERE key >= ? AND key < ? AND instr(body, ?)',
  );
  const cut = database.prepare<[number, number]>('DELETE FROM messages WHERE key >= ? AND key < ?');

  const overwrite = (key: number, message: TranscriptMessage, provisional: boolean) => {
    change.run({ ...stored(message), provisional: Number(provisional), key });
    indexing.refresh(key, message);
  };

  const position = (session: number, messageId: string) => {
    const found = find.get(session, messageId);
    return found && positionOf(found.key);
  };

  return {
    append(sessionId, message, { turnId, replace = false, provisional = false } = {}) {
      const place = grow.get(now().toISOString(), sessionId);
      if (!place || (turnId && !turnOf.get(turnId, place.number))) {
        const missing = place ? `turn ${turnId}` : `session ${sessionId}`;
        throw new CodedError('NOT_FOUND', `FOREIGN KEY constraint failed: no ${missing}`);
      }
      if (place.position >= MAX_MESSAGES) {
        throw new CodedError('LIMIT_EXCEEDED', 'the session is full');
      }
      const ofTurn = turnId ? { ...message, turnId } : message;
      const { changes } = insert.run({
        ...stored(ofTurn),
        key: messageKey(place.number, place.position),
        session: place.number,
        id: message.id,
        provisional: Number(provisional),
      });
      if (changes > 0) {
        indexing.soon(place.number);
        return;
      }
      const earlier = find.get(place.number, message.id);
      if (!earlier || !(replace || earlier.provisional)) {
        throw new CodedError('CONFLICT', 'UNIQUE constraint failed: messages.id');
      }
      shrink.run(place.number);
      overwrite(earlier.key, ofTurn, provisional);
    },

    read(session, from, to, textLimit = Number.POSITIVE_INFINITY) {
      const messages: TranscriptMessage[] = [];
      let characters = 0;
      let limited = false;
      for (const { body } of backwards.iterate(
        messageKey(session, from),
        messageKey(session, to),
      )) {
        const { message, cut } =
          body.length > textLimit
            ? shortened(body, textLimit)
            : { message: JSON.parse(body), cut: false };
        characters += cut ? JSON.stringify(message).length : body.length;
        if (messages.length > 0 && characters > PAGE_CHARACTERS) break;
        limited ||= cut;
        messages.push(message);
      }
      return { messages: inCallOrder(messages.reverse()), start: to - messages.length, limited };
    },

    tail: (session, from) =>
      onwards.all(messageKey(session, from), messageKey(session, MAX_MESSAGES)).map(wholeMessage),

    position,

    isFinal: (session, messageId) => find.get(session, messageId)?.provisional === 0,

    message(session, messageId) {
      const found = find.get(session, messageId);
      return found && JSON.parse(found.body);
    },

    hasAttachment(session, name) {
      const rows = naming.all(messageKey(session, 0), messageKey(session, MAX_MESSAGES), name);
      // The agent's own rows may name any file.
      return rows.some(({ body }) => {
        const { role, attachments = [] }: TranscriptMessage = JSON.parse(body);
        return role === 'user' && attachments.some(({ ref }) => basename(ref) === name);
      });
    },

    rewrite(session, from, messages, at = now().toISOString()) {
      const end = messageKey(session, MAX_MESSAGES);
      const start = messageKey(session, from);
      cut.run(start, end);
      indexing.remove(start, end);
      messages.forEach((message, offset) => {
        const { changes } = insert.run({
          ...stored(message),
          key: start + offset,
          session,
          id: message.id,
          provisional: 0,
        });
        if (changes === 0) {
          throw new CodedError('INVALID_PARAMS', `messages: id ${message.id} occurs twice`);
        }
      });
      forgetFrom.run(from, session);
      resize.run(from + messages.length, at, session);
      indexing.soon(session);
    },

    update(session, message) {
      const found = find.get(session, message.id);
      if (found) overwrite(found.key, message, false);
    },
  };
}
