import './chat-surface.css';
import './home.css';
import { useEffect } from 'react';
import { focusComposer } from '#renderer/commands';
import { Composer, PlanBar, ProjectChoice, QuestionCard, Queue } from '#renderer/composer';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  CloseIcon,
  HomeMascot,
  joinClassNames,
  Notice,
  TooltipButton,
} from '#renderer/kit';
import { type AppState, draftKey, useAppStore } from '#renderer/store';
import { ChatWidthHandles, SessionPane } from '#renderer/transcript';
import { hasVisibleContent } from '#shared/chat';

/** What went wrong with the conversation as a whole. */
function ChatError() {
  const { t } = useTranslator();
  const error = useAppStore((state) => state.error);
  const { clearError, retryLastPrompt } = useAppStore.getState();
  const hasPrompt = useAppStore((state) => state.messages.length > 0);
  if (!error) return null;
  return (
    <Notice
      tone="error"
      title={error}
      actions={
        <>
          {hasPrompt && (
            <Button size="sm" onClick={() => retryLastPrompt()}>
              {t('chat.retry')}
            </Button>
          )}
          <TooltipButton className="icon-btn" tooltip={t('chat.dismissError')} onClick={clearError}>
            <CloseIcon size={14} />
          </TooltipButton>
        </>
      }
    />
  );
}

function Home() {
  const { t } = useTranslator();
  const project = useAppStore((state) => state.workspace?.name);
  return (
    <div className="home">
      <HomeMascot />
      <h1>{project ? t('chat.emptyTitleInProject', { project }) : t('chat.emptyTitle')}</h1>
      <Composer isHome>
        <ChatError />
        <ProjectChoice />
      </Composer>
    </div>
  );
}

/** The place under the conversation where prompts are written, and what stands above it. */
function Dock({ sessionId }: { sessionId: string }) {
  const asks = useAppStore((state) => state.pendingAsks[sessionId]);
  const proposal = useAppStore((state) => state.pendingPlans[sessionId]);
  const queue = useAppStore((state) => state.queuedPrompts[sessionId]);
  const request = useAppStore((state) => state.pendingPermissions[sessionId]?.[0]);
  const [ask] = asks ?? [];
  const awaited = request?.requestId ?? ask?.requestId ?? proposal?.id;
  // After an answer, focus returns to the composer.
  useEffect(() => {
    if (!awaited && document.activeElement === document.body) focusComposer();
  }, [awaited]);
  return (
    <Composer isBlocked={Boolean(proposal)}>
      <ChatError />
      {queue && <Queue items={queue} />}
      {ask && <QuestionCard key={ask.requestId} request={ask} waiting={(asks?.length ?? 1) - 1} />}
      {proposal && <PlanBar key={proposal.id} proposal={proposal} />}
    </Composer>
  );
}

/** Whether the active session has nothing to read or to answer. */
function isEmptyChat({
  activeSessionId: id = '',
  messages,
  retainedSessionIds,
  pendingPermissions,
  pendingAsks,
}: AppState): boolean {
  const [shown] = retainedSessionIds;
  return (
    !pendingPermissions[id]?.length &&
    !pendingAsks[id]?.length &&
    !messages.some(hasVisibleContent) &&
    (shown === undefined || shown === id)
  );
}

/**
 * The conversations shown last, of which one is visible, or the place where one begins. It stays as
 * it is while another page lies over it.
 */
export function ChatSurface({ visible = true }: { visible?: boolean }) {
  const sessionId = useAppStore((state) => state.activeSessionId);
  const retainedIds = useAppStore((state) => state.retainedSessionIds);
  const [shownId] = retainedIds;
  const isSwitching = useAppStore(
    ({ selectingSessionId }) => selectingSessionId !== undefined && selectingSessionId !== shownId,
  );
  const isEmpty = useAppStore(isEmptyChat);
  return (
    <div
      className={joinClassNames('chat-surface', isSwitching && 'session-switching')}
      aria-busy={isSwitching}
    >
      {isSwitching && <div className="chat-switching" aria-hidden="true" />}
      <ChatWidthHandles />
      {isEmpty && <Home key={draftKey(sessionId)} />}
      {!isEmpty && (
        <>
          <div className="session-panes">
            {retainedIds.map((id) => (
              <SessionPane key={id} sessionId={id} visible={visible && id === shownId} />
            ))}
          </div>
          {sessionId && <Dock key={sessionId} sessionId={sessionId} />}
        </>
      )}
    </div>
  );
}
