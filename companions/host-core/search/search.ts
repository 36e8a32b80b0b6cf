/*
 * Answers searches over sessions and fetches the messages around a hit. A search turns the typed
 * text into an index expression, brings the index up to date, groups the matching keys by session
 * and loads message bodies for the requested page alone. Grouping relies on the keys coming in
 * rising order.
 */
import * as z from 'zod';
import type { TranscriptMessage } from '#shared/chat';
import type { SessionSearchHit } from '#shared/host';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { count, id, limit } from '../server/params.ts';
import { sessionOf, titleKey } from '../sessions/keys.ts';
import type { SessionRow, Sessions } from '../sessions/sessions.ts';
import type { Transcript } from '../sessions/transcript.ts';
import type { Indexing } from './indexing.ts';
import { snippet } from './snippet.ts';
import { matchExpression } from './words.ts';

const PAGE_SESSIONS = 30;
const MESSAGES_SHOWN = 3;
const CONTEXT_MESSAGES = 5;

/** The matches of a session, newest last. */
interface Matches {
  title: boolean;
  count: number;
  /**
   * Holds the newest matches up to MESSAGES_SHOWN, while count covers all matching messages.
   */
  keys: number[];
}

/** Sorts the keys of matching texts, which come in rising order, by their sessions. */
function bySession(keys: readonly number[]): Map<number, Matches> {
  const sessions = new Map<number, Matches>();
  let number = -1;
  let matches: Matches | undefined;
  for (const key of keys) {
    // A new entry begins whenever the session changes. Keys of one session must therefore stand
    // together: if they came apart, the later entry would replace the earlier one.
    if (!matches || sessionOf(key) !== number) {
      number = sessionOf(key);
      matches = { title: false, count: 0, keys: [] };
      sessions.set(number, matches);
    }
    if (key === titleKey(number)) {
      matches.title = true;
    } else {
      matches.count += 1;
      // push returns the new length, so a fourth key drops the oldest: of five matches the last
      // three stay, and count is 5.
      if (matches.keys.push(key) > MESSAGES_SHOWN) matches.keys.shift();
    }
  }
  return sessions;
}

export function createSearchHandlers(
  { database }: Core,
  {
    sessions,
    transcript,
    indexing,
  }: { sessions: Sessions; transcript: Transcript; indexing: Pick<Indexing, 'finish'> },
): StoreHandlers<'search.sessions' | 'search.context'> {
  const matching = database
    .prepare<[string], number>('SELECT rowid FROM search WHERE search MATCH ? ORDER BY rowid')
    .pluck();
  // The keys travel as one JSON array, so a single prepared statement serves lists of different
  // lengths.
  const bodies = database.prepare<[string], { key: number; body: string }>(
    'SELECT key, body FROM messages WHERE key IN (SELECT value FROM json_each(?))',
  );

  function hit(
    session: SessionRow,
    { title, count, keys }: Matches,
    texts: ReadonlyMap<number, string>,
    query: string,
  ) {
    const { id, projectPath, updatedAt } = session;
    return {
      session: { id, title: session.title, updatedAt, ...(projectPath && { projectPath }) },
      ...(session.projectName && { projectName: session.projectName }),
      ...(title && { metadataMatch: true }),
      messageCount: count,
      matches: keys.reverse().flatMap((key) => {
        // A key without a stored body yields no excerpt, though it still counts in messageCount.
        const body = texts.get(key);
        if (!body) return [];
        const { id, role, createdAt, content }: TranscriptMessage = JSON.parse(body);
        return { messageId: id, role, createdAt, snippet: snippet(content, query) };
      }),
    } satisfies SessionSearchHit;
  }

  return {
    'search.sessions': accept(
      z.object({
        query: z.string(),
        offset: count.default(0),
        limit: limit.max(100).default(PAGE_SESSIONS),
      }),
      ({ query, offset, limit }) => {
        const expression = matchExpression(query);
        if (!expression) return { hits: [], nextOffset: null };
        // Must come before the query, as new messages reach the index with a delay and would be
        // missed.
        indexing.finish();
        const found = bySession(matching.all(expression));
        // One more than is shown, to know whether there are more.
        const page = sessions.page([...found.keys()], offset, limit + 1);
        const shown = page.slice(0, limit).flatMap((session) => {
          const matches = found.get(session.number);
          return matches ? { session, matches } : [];
        });
        const keys = shown.flatMap(({ matches }) => matches.keys);
        const texts = new Map(
          bodies.all(JSON.stringify(keys)).map(({ key, body }) => [key, body] as const),
        );
        // With offset 30 and limit 30, a 31st session on the page gives a nextOffset of 60;
        // without it the result is null and the list ends.
        return {
          hits: shown.map(({ session, matches }) => hit(session, matches, texts, query)),
          nextOffset: page.length > limit ? offset + limit : null,
        };
      },
    ),

    'search.context': accept(
      z.object({ sessionId: id, messageId: id, radius: count.max(100).default(CONTEXT_MESSAGES) }),
      ({ sessionId, messageId, radius }) => {
        const { number, messageCount } = sessions.get(sessionId);
        const position = transcript.position(number, messageId);
        // A message that is not found gives an empty list and no error.
        if (position === undefined) return { messages: [] };
        const from = Math.max(0, position - radius);
        // The end is exclusive, hence the added one: position 2 with radius 5 in a long session
        // reads 0 up to 8, which is the message, two before it and five after.
        const to = Math.min(messageCount, position + radius + 1);
        return { messages: transcript.read(number, from, to).messages };
      },
    ),
  };
}
