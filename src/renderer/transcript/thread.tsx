import './thread.css';
import { Fragment, memo, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, DownIcon, Skeleton } from '#renderer/kit';
import {
  isSessionRunning,
  type TranscriptView,
  transcriptViewMessages,
  useAppStore,
} from '#renderer/store';
import type { CompactionMark } from '#shared/chat';
import { formatTokenCount } from '#shared/models';
import { AssistantTurnRow } from './assistant-turn.tsx';
import { PermissionCard } from './permission-card.tsx';
import type { AssistantTurn, TranscriptEntry } from './projection/entries.ts';
import { createTranscriptProjection } from './projection/projection.ts';
import { RunStatus } from './run-status.tsx';
import { TranscriptSession } from './session.ts';
import { useFollow } from './use-follow.ts';
import { UserMessage } from './user-message.tsx';

const CompactionRow = memo(function CompactionRow({ mark }: { mark: CompactionMark }) {
  const { t } = useTranslator();
  const { generation, summarized, summaryTokens, fallback } = mark;
  const summary = summarized
    ? t('chat.compactionRowSummary', { tokens: formatTokenCount(summaryTokens) })
    : t('chat.compactionRowNoSummary');
  return (
    <p className="compaction-row">
      {t('chat.compactionRow', { times: generation })} ·{' '}
      {fallback ? t('chat.compactionRowSummaryFailed') : summary}
    </p>
  );
});

const keyOf = (entry: TranscriptEntry) => {
  if (entry.kind === 'message') return entry.message.id;
  return entry.kind === 'compaction' ? `compaction ${entry.mark.id}` : `turn ${entry.id}`;
};

function Entry({ entry, isRunning }: { entry: TranscriptEntry; isRunning: boolean }) {
  switch (entry.kind) {
    case 'message':
      return <UserMessage message={entry.message} />;
    case 'compaction':
      return <CompactionRow mark={entry.mark} />;
    default:
      return <AssistantTurnRow turn={entry} isRunning={isRunning} />;
  }
}

/** Whether the end of a turn shows by itself that the agent is at work. */
function isMoving({ parts }: AssistantTurn): boolean {
  const last = parts.at(-1);
  if (last?.kind === 'message') return last.message.status === 'streaming';
  const message = last?.items.at(-1)?.message;
  return message?.toolStatus === 'running' || message?.status === 'streaming';
}

const NO_MARKS: CompactionMark[] = [];

function useEntries(sessionId: string, view: TranscriptView | undefined): TranscriptEntry[] {
  const live = useAppStore((state) => state.messages);
  const marks = useAppStore((state) => state.sessionCompactions[sessionId] ?? NO_MARKS);
  const messages = useMemo(() => transcriptViewMessages(live, view), [live, view]);
  const [project] = useState(createTranscriptProjection);
  return project(messages, marks).entries;
}

/** Shows the message that a search has led to. */
function useFocusedMessage(view: TranscriptView | undefined, settle: () => void): void {
  const focus = view?.loading ? undefined : view?.focus;
  useEffect(() => {
    if (!focus) return;
    const row = document.querySelector(`[data-message="${CSS.escape(focus.messageId)}"]`);
    row?.scrollIntoView({ block: 'center' });
    settle();
    row?.animate([{ background: 'var(--ds-accent-wash)' }, {}], { duration: 1600 });
  }, [focus, settle]);
}

export interface ThreadProps {
  sessionId: string;
  /** Grows with each prompt that the user writes: whoever does that wants to see what comes. */
  sentCount: number;
}

/** The conversation of one session. */
export function Thread({ sessionId, sentCount }: ThreadProps) {
  const { t } = useTranslator();
  const area = useRef<HTMLDivElement>(null);
  const view = useAppStore((state) => state.transcriptViews[sessionId]);
  const entries = useEntries(sessionId, view);
  const [first] = entries;
  const { isAway, scrollToEnd, settle } = useFollow(area, first && keyOf(first));
  useFocusedMessage(view, settle);

  const isRunning = useAppStore((state) => isSessionRunning(state, sessionId));
  const isLoading = useAppStore((state) => state.selectingSessionId === sessionId);
  const requests = useAppStore((state) => state.pendingPermissions[sessionId]);
  const hasQuestion = useAppStore((state) => Boolean(state.pendingAsks[sessionId]));
  const history = useAppStore((state) => state.sessionHistory[sessionId]);
  const { hasMoreBefore, hasMoreAfter = false } = { ...history, ...view };
  const { loadTranscriptPage, returnToLatestTranscript } = useAppStore.getState();

  const last = entries.at(-1);
  const isLastRunning = isRunning && !view?.focus;
  const isQuiet = last?.kind !== 'assistant-turn' || !isMoving(last);
  const [request] = requests ?? [];

  const showLatest = () => {
    returnToLatestTranscript(sessionId);
    requestAnimationFrame(scrollToEnd);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each prompt
  useEffect(() => {
    if (sentCount > 0) showLatest();
  }, [sentCount]);

  return (
    <TranscriptSession value={sessionId}>
      <div className="thread-area">
        <div ref={area} className="thread-scroll">
          <div className="thread" role="log" aria-live="off" aria-label={t('nav.conversation')}>
            {hasMoreBefore && (
              <Button
                variant="ghost"
                size="sm"
                className="thread-page"
                busy={view?.loading === 'before'}
                onClick={() => loadTranscriptPage(sessionId, 'before')}
              >
                {t('chat.showEarlierMessages')}
              </Button>
            )}
            {entries.length === 0 && isLoading && <Skeleton lines={5} />}
            {entries.map((entry) => (
              <Fragment key={keyOf(entry)}>
                <Entry entry={entry} isRunning={isLastRunning && entry === last} />
              </Fragment>
            ))}
            {isLastRunning && isQuiet && !request && !hasQuestion && (
              <RunStatus sessionId={sessionId} />
            )}
            {request && (
              <PermissionCard
                key={request.requestId}
                request={request}
                waiting={(requests?.length ?? 1) - 1}
              />
            )}
            {hasMoreAfter && (
              <Button
                variant="ghost"
                size="sm"
                className="thread-page"
                busy={view?.loading === 'after'}
                onClick={() => loadTranscriptPage(sessionId, 'after')}
              >
                {t('chat.loadLaterMessages')}
              </Button>
            )}
          </div>
        </div>
        {(isAway || hasMoreAfter) && (
          <Button size="sm" className="jump-to-latest" onClick={showLatest}>
            <DownIcon size={14} />
            {t(request ? 'permission.title' : 'chat.scrollToBottom')}
          </Button>
        )}
      </div>
    </TranscriptSession>
  );
}
