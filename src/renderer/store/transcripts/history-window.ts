import type { SessionWindow, TranscriptMessage } from '#shared/chat';
import type { SessionHistoryWindow } from '../state.ts';

/** The window of a transcript that is loaded whole. */
export const EMPTY_HISTORY_WINDOW: SessionHistoryWindow = { messageStart: 0, hasMoreBefore: false };

/** What is read of a session that is about to be shown. */
export const LATEST_PAGE = { messageLimit: 100, contentLimit: 64 * 1024 } as const;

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

/** The same once the page has joined a transcript of which earlier messages were known. */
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
