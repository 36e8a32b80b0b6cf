import { useEffect, useState } from 'react';
import { api } from '#renderer/foundation';
import { useAppStore, withReviewState, workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';

const PAGE = { messageLimit: 200, contentLimit: 64 * 1024 } as const;

const NONE: TranscriptMessage[] = [];

/**
 * The calls that changed files before the part of the transcript that the page has. They come all at
 * once: a list that grows at its top again and again can't be read.
 */
export function useEarlierChanges() {
  const sessionId = useAppStore((state) => state.activeSessionId);
  const start = useAppStore(({ sessionHistory, activeSessionId = '' }) => {
    const history = sessionHistory[activeSessionId ?? ''];
    return history?.hasMoreBefore ? history.messageStart : 0;
  });
  const [earlier, setEarlier] = useState(NONE);

  useEffect(() => {
    setEarlier(NONE);
    if (!sessionId || start === 0) return;
    let isOver = false;
    const found: TranscriptMessage[] = [];
    const read = async () => {
      for (let end = start; end > 0 && !isOver; ) {
        const { session } = await api.getSession(sessionId, { ...PAGE, messageBefore: end });
        if (!session) return;
        found.unshift(...session.messages.filter((message) => workspaceChangeOf(message)));
        end = session.hasMoreBefore ? Math.min(session.messageStart, end - 1) : 0;
      }
    };
    // Changes that could not be read are missing, as in the conversation.
    read()
      .catch(() => {})
      .finally(() => isOver || setEarlier(found));
    return () => {
      isOver = true;
    };
  }, [sessionId, start]);

  const markRolledBack = ({ id }: TranscriptMessage) =>
    setEarlier((known) =>
      known.map((message) =>
        message.id === id ? withReviewState(message, 'rolledBack') : message,
      ),
    );
  return { earlier, markRolledBack };
}
