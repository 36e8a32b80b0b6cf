/*
 * Turns a request for part of a session into positions, reads those messages and returns them with
 * the session's record. A message to centre on is first looked up as a position, which takes
 * precedence over `messageBefore`. Turn ends are marked on the page actually read, while
 * compactions are fetched by session, whatever the page.
 */
import type { SessionWindow, SessionWindowRequest } from '#shared/chat';
import type { Compactions } from './compactions.ts';
import { type SessionRow, sessionRecord } from './sessions.ts';
import type { Transcript } from './transcript.ts';
import type { TurnEnds } from './turn-ends.ts';

/**
 * Which messages a request means, as positions. A `messageBefore` past the end still counts its
 * limit back from itself: so a caller reads on from the last position that it knows.
 */
export function windowBounds(
  count: number,
  { messageLimit, messageBefore }: Pick<SessionWindowRequest, 'messageLimit' | 'messageBefore'>,
  around?: number,
): { start: number; end: number } {
  const limit = messageLimit ?? count;
  if (around !== undefined) {
    // Near the end the window slides back instead of shrinking: of 100 messages with limit 20,
    // position 95 gives min(85, 80) = 80. A limit above the count makes the second term negative,
    // hence the floor of 0.
    const start = Math.max(0, Math.min(around - Math.floor(limit / 2), count - limit));
    return { start, end: Math.min(count, start + limit) };
  }
  const before = messageBefore ?? count;
  const start = Math.min(count, Math.max(0, before - limit));
  return { start, end: Math.min(count, before) };
}

export interface WindowReader {
  /** The session with the part of its transcript that the request names. */
  read(session: SessionRow, request?: Omit<SessionWindowRequest, 'id'>): SessionWindow;
}

export function createWindowReader(
  transcript: Transcript,
  compactions: Compactions,
  turnEnds: TurnEnds,
): WindowReader {
  return {
    read(session, request = {}) {
      const { messageAround, contentLimit } = request;
      // Position 0 is a valid hit, so the check below is on the type, not on truthiness. An
      // unknown id falls back to `messageBefore` or the newest messages.
      const around = messageAround && transcript.position(session.number, messageAround);
      const { start, end } = windowBounds(
        session.messageCount,
        request,
        typeof around === 'number' ? around : undefined,
      );
      // An overlong page loses its oldest messages, so what is reported as its start must be
      // `page.start`, not `start`.
      const page = transcript.read(session.number, start, end, contentLimit);
      const target = page.messages.find(({ id }) => id === messageAround);
      const parent =
        target?.parentToolCallId && transcript.message(session.number, target.parentToolCallId);
      const marks = compactions.list(session.number);
      return {
        ...sessionRecord(session),
        messages: turnEnds.mark(session.number, page.messages),
        messageCount: session.messageCount,
        messageStart: page.start,
        messageEnd: end,
        hasMoreBefore: page.start > 0,
        hasMoreAfter: end < session.messageCount,
        ...(page.limited && { contentLimited: true }),
        ...(parent && { navigationParent: parent }),
        ...(marks.length > 0 && { compaction: marks.at(-1), compactions: marks }),
      };
    },
  };
}
