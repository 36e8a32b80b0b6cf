import { useMemo } from 'react';
import {
  type TranscriptView,
  transcriptViewMessages,
  useAppStore,
  withoutAnswers,
} from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';

const EMPTY_MESSAGES: TranscriptMessage[] = [];

/** The target of a search. A subagent's words lie in the row of the call that runs it. */
function searchTargetOf(view: TranscriptView | undefined) {
  const { focus = null, parentMessage } = view ?? {};
  if (!focus || !parentMessage) return focus;
  const { sessionId, requestId } = focus;
  return { sessionId, requestId, messageId: parentMessage.id };
}

/** The transcript of a session, on screen or kept for later. */
export function useTranscriptData(sessionId: string) {
  const live = useAppStore(
    (state) =>
      (state.activeSessionId === sessionId
        ? state.messages
        : state.retainedTranscripts[sessionId]) ?? EMPTY_MESSAGES,
  );
  const view = useAppStore((state) => state.transcriptViews[sessionId]);
  const history = useAppStore((state) => state.sessionHistory[sessionId]);
  const deletedId = useAppStore((state) => state.deletedMessages[sessionId]);
  const messages = useMemo(
    () => withoutAnswers(transcriptViewMessages(live, view), deletedId),
    [live, view, deletedId],
  );
  const searchTarget = useMemo(() => searchTargetOf(view), [view]);
  return {
    messages,
    hasMoreBefore: (view ?? history)?.hasMoreBefore ?? false,
    hasMoreAfter: view?.hasMoreAfter ?? false,
    searchTarget,
    /** Older history is on screen, around a message that was searched for. */
    historical: Boolean(view?.focus),
    loading: Boolean(view?.loading),
  };
}
