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
  /** There are messages to be indexed. */
  soon(): void;
  /** Indexes all that is not yet. */
  finish(): void;
  stop(): void;
}

/** Messages that come one after the other are not held up: their indexing waits for a pause. */
const DELAY_MS = 500;
/** Messages that are indexed without a pause for requests. */
const PORTION = 200;

interface Backlog {
  number: number;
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
  const backlog = database.prepare<[], Backlog>(`
    SELECT number, indexed_count AS indexed, message_count AS count FROM sessions
    WHERE indexed_count < message_count LIMIT 1`);
  const messages = database.prepare<[number, number], { key: number; body: string }>(
    'SELECT key, body FROM messages WHERE key >= ? AND key < ?',
  );
  const advance = database.prepare<[number, number]>(
    'UPDATE sessions SET indexed_count = ? WHERE number = ?',
  );
  let timer: NodeJS.Timeout | undefined;

  const put = (key: number, text: string) => insert.run(key, separated(text));
  const add = (key: number, message: TranscriptMessage) => {
    const text = searchText(message);
    if (text.trim()) put(key, text);
  };

  /** False when there was nothing to do. */
  function indexPortion(): boolean {
    const next = backlog.get();
    if (!next) return false;
    const end = Math.min(next.count, next.indexed + PORTION);
    const range = [messageKey(next.number, next.indexed), messageKey(next.number, end)] as const;
    remove.run(...range);
    for (const { key, body } of messages.all(...range)) add(key, JSON.parse(body));
    advance.run(end, next.number);
    return true;
  }
  const portion = database.transaction(indexPortion);

  const later = (delay: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      try {
        if (portion()) later(0);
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
    soon: () => later(DELAY_MS),
    finish() {
      while (indexPortion()) {}
    },
    stop: () => clearTimeout(timer),
  };
}
