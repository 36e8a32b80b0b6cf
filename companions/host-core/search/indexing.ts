import type { TranscriptMessage } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { Core } from '../core.ts';
import { messageKey } from '../sessions/keys.ts';
import { separated } from './words.ts';

/**
 * Which messages and titles hold which words. Messages come into the index a little after they are
 * stored, many at a time, since one by one they would cost more than their storing. Each session
 * knows how many of its messages the index has, so nothing is forgotten over a restart.
 */
export interface Indexing {
  /** Stores a text that is no message, at once. */
  put(key: number, text: string): void;
  /** Takes up the new text of a stored message. */
  refresh(key: number, message: TranscriptMessage): void;
  /** Forgets the keys from `from` up to, not including, `to`. */
  remove(from: number, to: number): void;
  /** The session has messages that are to be indexed. */
  soon(session: number): void;
  /** Indexes all that is not yet. */
  finish(): void;
  stop(): void;
}

/** Messages that come one after the other are not held up: their indexing waits for a pause. */
const DELAY_MS = 500;
/** Messages that are indexed without a pause for requests. */
const PORTION = 200;

interface Progress {
  indexed: number;
  count: number;
}

const searchText = ({ role, content }: TranscriptMessage) => (role === 'tool' ? '' : content);

export function createIndexing({ database }: Core): Indexing {
  const insert = database.prepare<[number, string]>(
    'INSERT OR REPLACE INTO search (rowid, text) VALUES (?, ?)',
  );
  const remove = database.prepare<[number, number]>(
    'DELETE FROM search WHERE rowid >= ? AND rowid < ?',
  );
  const progress = database.prepare<[number], Progress>(
    'SELECT indexed_count AS indexed, message_count AS count FROM sessions WHERE number = ?',
  );
  const messages = database.prepare<[number, number], { key: number; body: string }>(
    'SELECT key, body FROM messages WHERE key >= ? AND key < ?',
  );
  const advance = database.prepare<[number, number]>(
    'UPDATE sessions SET indexed_count = ? WHERE number = ?',
  );
  /** The sessions that may have messages to be indexed. */
  const behind = new Set(
    database
      .prepare<[], number>('SELECT number FROM sessions WHERE indexed_count < message_count')
      .pluck()
      .all(),
  );
  let timer: NodeJS.Timeout | undefined;

  const put = (key: number, text: string) => insert.run(key, separated(text));
  const add = (key: number, message: TranscriptMessage) => {
    const text = searchText(message);
    if (text.trim()) put(key, text);
  };

  /** False when the session had nothing to be indexed. */
  function indexPortion(session: number): boolean {
    const { indexed, count } = progress.get(session) ?? { indexed: 0, count: 0 };
    if (indexed >= count) return false;
    const end = Math.min(count, indexed + PORTION);
    const range = [messageKey(session, indexed), messageKey(session, end)] as const;
    remove.run(...range);
    for (const { key, body } of messages.all(...range)) add(key, JSON.parse(body));
    advance.run(end, session);
    return true;
  }
  const portion = database.transaction(indexPortion);

  /** Indexes a portion of the first session that has one; false when all is done. */
  function work(): boolean {
    for (const session of behind) {
      if (portion(session)) return true;
      behind.delete(session);
    }
    return false;
  }

  const later = (delay: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      try {
        if (work()) later(0);
      } catch (error) {
        // Such as a full disk. The next message, or the next search, tries again.
        console.error(`warning: messages were not indexed: ${messageOf(error)}`);
      }
    }, delay).unref();
  };

  later(DELAY_MS);

  return {
    put,
    refresh(key, message) {
      remove.run(key, key + 1);
      add(key, message);
    },
    remove: (from, to) => remove.run(from, to),
    soon(session) {
      behind.add(session);
      later(DELAY_MS);
    },
    finish() {
      // They stay in the list: what this transaction writes may be taken back.
      for (const session of behind) while (indexPortion(session)) {}
    },
    stop: () => clearTimeout(timer),
  };
}
