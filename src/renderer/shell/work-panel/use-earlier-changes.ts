import { useEffect, useState } from 'react';
import { api } from '#renderer/foundation';
import { useAppStore, withReviewState, workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';

const PAGE = { messageLimit: 200, contentLimit: 64 * 1024 } as const;

const NONE: TranscriptMessage[] = [];

/**
 * The calls that changed files before the part of the transcript that the page has. They are read
 * from the newest to the oldest, for as long as somebody looks.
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
    const read = async () => {
      for (let end = start; end > 0 && !isOver; ) {
        const { session } = await api.getSession(sessionId, { ...PAGE, messageBefore: end });
        if (!session || isOver) return;
        const found = session.messages.filter((message) => workspaceChangeOf(message));
        setEarlier((known) => [...found, ...known]);
        end = session.hasMoreBefore ? session.messageStart : 0;
      }
    };
    // What could not be read is missing, as in the conversation.
    read().catch(() => {});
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
