/*
 * Chooses between a home page and the conversation of the active session, and puts a composer with
 * the error notice into both. Keys remount either one when the draft or the session changes, so
 * local state does not pass from one session to the next. Questions and plans that wait for the
 * user are shown inside the composer.
 */
import './home.css';
import { useEffect, useState } from 'react';
import { focusComposer } from '#renderer/commands';
import { Composer, PlanBar, ProjectChoice, QuestionCard, Queue } from '#renderer/composer';
import { useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, HomeMascot, Notice, TooltipButton } from '#renderer/kit';
import { draftKey, isSessionRunning, useAppStore } from '#renderer/store';
import { Thread } from '#renderer/transcript';

/** What went wrong with the conversation as a whole. */
function ChatError() {
  const { t } = useTranslator();
  const error = useAppStore((state) => state.error);
  const { clearError, retryLastPrompt } = useAppStore.getState();
  // Without a message there is no prompt to repeat, so only the dismissal is offered.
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

function Conversation({ sessionId }: { sessionId: string }) {
  const asks = useAppStore((state) => state.pendingAsks[sessionId]);
  const proposal = useAppStore((state) => state.pendingPlans[sessionId]);
  const queue = useAppStore((state) => state.queuedPrompts[sessionId]);
  const request = useAppStore((state) => state.pendingPermissions[sessionId]?.[0]);
  // Goes up by one with each prompt sent, which lets the thread tell a new sending from other
  // renders.
  const [sentCount, setSentCount] = useState(0);
  // Questions are put one at a time. With three pending, the first is shown and the card is told
  // that two wait.
  const [ask] = asks ?? [];
  // A permission request goes before a question, and a question before a plan. The value becomes
  // undefined only when none of them is left.
  const awaited = request?.requestId ?? ask?.requestId ?? proposal?.id;
  // Whoever has answered goes on where prompts are written.
  useEffect(() => {
    // Focus falls to the body when the focused control leaves the page. If another element holds
    // it, the user is busy there and keeps it.
    if (!awaited && document.activeElement === document.body) focusComposer();
  }, [awaited]);
  return (
    <>
      <Thread sessionId={sessionId} sentCount={sentCount} />
      <Composer isBlocked={Boolean(proposal)} onSend={() => setSentCount(sentCount + 1)}>
        <ChatError />
        {queue && <Queue items={queue} />}
        {ask && (
          <QuestionCard key={ask.requestId} request={ask} waiting={(asks?.length ?? 1) - 1} />
        )}
        {proposal && <PlanBar key={proposal.id} proposal={proposal} />}
      </Composer>
    </>
  );
}

/** The conversation of the active session, or the place where one begins. */
export function Chat() {
  const sessionId = useAppStore((state) => state.activeSessionId);
  // No messages alone do not make a chat empty: it may be running, still be loading as the
  // selected session, or have older messages that were not fetched.
  const isEmpty = useAppStore(
    (state) =>
      state.messages.length === 0 &&
      !isSessionRunning(state) &&
      (!state.selectingSessionId || state.selectingSessionId !== sessionId) &&
      !state.sessionHistory[sessionId ?? '']?.hasMoreBefore,
  );
  if (!sessionId || isEmpty) return <Home key={draftKey(sessionId)} />;
  return <Conversation key={sessionId} sessionId={sessionId} />;
}
