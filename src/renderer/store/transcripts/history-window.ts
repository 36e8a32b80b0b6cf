import type { SessionWindow, TranscriptMessage } from '#shared/chat';
import type { SessionHistoryWindow } from '../state.ts';

/** The window of a transcript that is loaded whole. */
export const EMPTY_HISTORY_WINDOW: SessionHistoryWindow = { messageStart: 0, hasMoreBefore: false };

/** The size of the first page of a session that is about to be shown. */
export const LATEST_PAGE = { messageLimit: 100, contentLimit: 64 * 1024 } as const;

/** Whether a message was cut when its page was read. One of that very length may be whole. */
export const isCutMessage = ({ content }: TranscriptMessage): boolean =>
  content.length === LATEST_PAGE.contentLimit;

/** Messages that were read, with the texts of those that were cut and are known whole. */
export function withKnownTexts(
  read: TranscriptMessage[],
  known: readonly TranscriptMessage[] = [],
): TranscriptMessage[] {
  if (!read.some(isCutMessage)) return read;
  const texts = new Map(known.map(({ id, content }) => [id, content]));
  return read.map((message) => {
    const text = texts.get(message.id);
    const isKnown = isCutMessage(message) && text?.startsWith(message.content);
    return isKnown ? { ...message, content: text ?? '' } : message;
  });
}

/** The window that a page covers. */
export function windowOf(
  { messageStart, hasMoreBefore }: Partial<SessionWindow>,
  contentLimited: boolean,
): SessionHistoryWindow {
  return {
    messageStart: messageStart ?? 0,
    hasMoreBefore: hasMoreBefore === true,
    ...(contentLimited && { contentLimited }),
  };
}

/** The window after a page has joined a transcript of which earlier messages were known. */
export function joinedWindow(
  page: SessionWindow,
  transcript: readonly TranscriptMessage[],
  contentLimited: boolean,
): SessionHistoryWindow {
  const window = windowOf(page, contentLimited);
  const earlier = transcript.findIndex(({ id }) => id === page.messages?.[0]?.id);
  if (earlier <= 0) return window;
  const messageStart = Math.max(0, window.messageStart - earlier);
  return { ...window, messageStart, hasMoreBefore: messageStart > 0 };
}
