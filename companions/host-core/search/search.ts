import { z } from 'zod';
import type { TranscriptMessage } from '#shared/chat';
import type { SessionSearchHit } from '#shared/host';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { count, id, limit } from '../server/params.ts';
import { messageKey, sessionOf, titleKey } from '../sessions/keys.ts';
import type { SessionRow, Sessions } from '../sessions/sessions.ts';
import type { Transcript } from '../sessions/transcript.ts';
import { snippet } from './snippet.ts';
import { matchExpression } from './words.ts';

const PAGE_SESSIONS = 30;
const MESSAGES_SHOWN = 3;
const CONTEXT_MESSAGES = 5;

/**
 * Up to so many matches are sorted by session. A word that is more common than this is looked up
 * session by session instead, newest first, until the page is full.
 */
const FEW_MATCHES = 2000;

export function createSearchHandlers(
  { database }: Core,
  { sessions, transcript }: { sessions: Sessions; transcript: Transcript },
): StoreHandlers<'search.sessions' | 'search.context'> {
  const matches = database
    .prepare<[string, number], number>('SELECT rowid FROM search WHERE search MATCH ? LIMIT ?')
    .pluck();
  const newestWithin = database
    .prepare<[string, number, number, number], number>(
      'SELECT rowid FROM search WHERE search MATCH ? AND rowid BETWEEN ? AND ? ORDER BY rowid DESC LIMIT ?',
    )
    .pluck();
  const countWithin = database
    .prepare<[string, number, number], number>(
      'SELECT count(*) FROM search WHERE search MATCH ? AND rowid BETWEEN ? AND ?',
    )
    .pluck();
  const newestFirst = database.prepare<[], { number: number }>(
    'SELECT number FROM sessions ORDER BY updated_at DESC, id',
  );
  const body = database.prepare<[number], { body: string }>(
    'SELECT body FROM messages WHERE key = ?',
  );

  const bounds = (session: number): [number, number] => [messageKey(session, 0), titleKey(session)];

  /** Numbers of the sessions from `offset` on that match, newest first; one more than asked for. */
  function find(expression: string, offset: number, wanted: number): number[] {
    const few = matches.all(expression, FEW_MATCHES);
    const known = few.length < FEW_MATCHES ? new Set(few.map(sessionOf)) : undefined;
    const found: number[] = [];
    for (const { number } of newestFirst.iterate()) {
      if (found.length > offset + wanted) break;
      if (known ? known.has(number) : newestWithin.get(expression, ...bounds(number), 1)) {
        found.push(number);
      }
    }
    return found.slice(offset);
  }

  function hit(session: SessionRow, expression: string, query: string): SessionSearchHit {
    const title = titleKey(session.number);
    const newest = newestWithin.all(expression, ...bounds(session.number), MESSAGES_SHOWN + 1);
    const metadataMatch = newest[0] === title;
    const keys = newest.filter((key) => key !== title).slice(0, MESSAGES_SHOWN);
    const total = countWithin.get(expression, ...bounds(session.number)) ?? 0;
    const { id, projectPath, updatedAt } = session;
    return {
      session: { id, title: session.title, updatedAt, ...(projectPath && { projectPath }) },
      ...(session.projectName && { projectName: session.projectName }),
      ...(metadataMatch && { metadataMatch }),
      messageCount: total - Number(metadataMatch),
      matches: keys.flatMap((key) => {
        const row = body.get(key);
        if (!row) return [];
        const message: TranscriptMessage = JSON.parse(row.body);
        return {
          messageId: message.id,
          role: message.role,
          createdAt: message.createdAt,
          snippet: snippet(message.content, query),
        };
      }),
    };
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
        const numbers = find(expression, offset, limit);
        const hits = numbers.slice(0, limit).flatMap((number) => {
          const session = sessions.byNumber(number);
          return session ? hit(session, expression, query) : [];
        });
        return { hits, nextOffset: numbers.length > limit ? offset + limit : null };
      },
    ),

    'search.context': accept(
      z.object({ sessionId: id, messageId: id, radius: count.max(100).default(CONTEXT_MESSAGES) }),
      ({ sessionId, messageId, radius }) => {
        const { number, messageCount } = sessions.get(sessionId);
        const position = transcript.position(number, messageId);
        if (position === undefined) return { messages: [] };
        const from = Math.max(0, position - radius);
        const to = Math.min(messageCount, position + radius + 1);
        return { messages: transcript.read(number, from, to).messages };
      },
    ),
  };
}
