import type { SessionWindow, SessionWindowRequest, TranscriptMessage } from '#shared/chat';

export interface SessionHistory {
  messages: TranscriptMessage[];
  compaction: SessionWindow['compaction'];
}

type GetSession = (
  sessionId: string,
  options: Omit<SessionWindowRequest, 'id'>,
) => Promise<{ session?: SessionWindow | null }>;

const PAGE_SIZE = 100;

/** Newest page first. One entry a message: in its first place, as the newest page has it. */
function joinPages(pages: SessionWindow[]): TranscriptMessage[] {
  const messages = new Map<string, TranscriptMessage>();
  for (const message of pages.toReversed().flatMap((page) => page.messages)) {
    messages.set(message.id, message);
  }
  return [...messages.values()];
}

/**
 * Reads a whole transcript, page by page from its end. Nothing for an unknown session. Fails when
 * the session changes meanwhile, rather than answer a mixture.
 */
export async function readFullSessionHistory(
  sessionId: string,
  getSession: GetSession,
): Promise<SessionHistory | undefined> {
  const pages: SessionWindow[] = [];
  let messageLimit = PAGE_SIZE;
  let cursor: number | undefined;
  for (;;) {
    const options =
      cursor === undefined ? { messageLimit } : { messageLimit, messageBefore: cursor };
    const { session: page } = await getSession(sessionId, options);
    const newest = pages[0] ?? page;
    if (!page || !newest) {
      if (pages.length === 0) return undefined;
      throw new Error('Session disappeared while reading history');
    }
    if (
      page.id !== sessionId ||
      page.updatedAt !== newest.updatedAt ||
      page.messageCount !== newest.messageCount
    ) {
      throw new Error('Session changed while reading history; retry the operation');
    }
    if (cursor !== undefined && page.messageEnd !== cursor) {
      throw new Error('Session history page is not contiguous');
    }
    pages.push(page);
    if (!page.hasMoreBefore) return { messages: joinPages(pages), compaction: newest.compaction };

    const { messageStart, messageEnd } = page;
    const isAhead = Number.isInteger(messageStart) && messageStart > 0;
    if (!isAhead || (cursor !== undefined && messageStart >= cursor)) {
      throw new Error('Session history cursor did not advance');
    }
    // A host that answers fewer than asked will do so again.
    if (Number.isInteger(messageEnd) && messageEnd > messageStart) {
      messageLimit = Math.min(messageLimit, messageEnd - messageStart);
    }
    cursor = messageStart;
  }
}
