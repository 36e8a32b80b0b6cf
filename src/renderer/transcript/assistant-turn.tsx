import './assistant-turn.css';
import { memo, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  BranchIcon,
  Button,
  CloseIcon,
  Disclosure,
  EditIcon,
  FetchIcon,
  joinClassNames,
  Notice,
  RetryIcon,
  ThinkingIcon,
  TooltipButton,
  UndoIcon,
} from '#renderer/kit';
import {
  isSendFailure,
  messageThinking,
  summarizeWorkspaceChanges,
  useAppStore,
  type WorkspaceChange,
  workspaceChangesOf,
} from '#renderer/store';
import type { HostedSearchRound, RunActivity, TranscriptMessage } from '#shared/chat';
import { formatTokenCount } from '#shared/models';
import { Markdown } from './markdown/index.ts';
import { CopyButton } from './message-meta.tsx';
import { formatDurationSeconds } from './projection/durations.ts';
import type { ActivityItem, ActivityPart, AssistantTurn } from './projection/entries.ts';
import { turnMessages, turnOutputTokens, turnText } from './projection/turns.ts';
import { useIsRunning } from './session.ts';
import { DiffCounts, ToolRow } from './tool-row.tsx';

const ThinkingRow = memo(function ThinkingRow({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const thinking = messageThinking(message).trim();
  const isThinking = message.status === 'streaming' && !message.content.trim();
  return (
    <div className={joinClassNames('tool-row thinking-row', isThinking && 'status-running')}>
      <button
        type="button"
        className="tool-row-header"
        aria-expanded={isOpen}
        title={t(isOpen ? 'chat.thinkingHide' : 'chat.thinkingShow')}
        onClick={() => setOpen(!isOpen)}
      >
        <span className="in-margin">
          <ThinkingIcon />
        </span>
        <span className="tool-row-verb">{t('chat.thinking')}</span>
        {!isOpen && <span className="thinking-line truncate">{thinking.split('\n').at(-1)}</span>}
      </button>
      {isOpen && (
        <div className="thinking-text">
          <Markdown source={thinking} />
        </div>
      )}
    </div>
  );
});

function HostedSearchRow({ round }: { round: HostedSearchRound }) {
  const { t } = useTranslator();
  const { status, query, url, sources = [] } = round;
  const isRunning = status === 'searching';
  return (
    <div className={joinClassNames('tool-row', isRunning && 'status-running')}>
      <div className="tool-row-header">
        <span className="in-margin">
          <FetchIcon />
        </span>
        <span className="tool-row-verb">
          {t(isRunning ? 'chat.webSearching' : 'chat.webSearch')}
        </span>
        <span className="tool-row-summary truncate">{query ?? url}</span>
        {sources.length > 0 && (
          <span className="tool-row-chips">
            {t('chat.webSearchSources', { count: sources.length })}
          </span>
        )}
      </div>
    </div>
  );
}

function Step({ item }: { item: ActivityItem }) {
  if (item.kind === 'tool') return <ToolRow message={item.message} delegate={item.delegate} />;
  return item.kind === 'thinking' ? (
    <ThinkingRow message={item.message} />
  ) : (
    <HostedSearchRow round={item.round} />
  );
}

const keyOf = (item: ActivityItem, index: number) =>
  item.kind === 'hostedSearch' ? `search ${index}` : `${item.kind} ${item.message.id}`;

const MANY_STEPS = 3;

/** What the agent did between two texts. Once it has gone on, a long row of steps is marginal. */
const Activity = memo(function Activity({ part, isOver }: { part: ActivityPart; isOver: boolean }) {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const { items, endedAt = '' } = part;
  const steps = (
    <div className="tool-rows">
      {items.map((item, index) => (
        <Step key={keyOf(item, index)} item={item} />
      ))}
    </div>
  );
  const begunAt = Date.parse(items[0]?.message.createdAt ?? '');
  const seconds = (Date.parse(endedAt) - begunAt) / 1000;
  if (!isOver || items.length < MANY_STEPS || Number.isNaN(seconds)) return steps;
  const time = formatDurationSeconds(Math.max(1, seconds));
  const summary = `${t('chat.processedFor', { time })} · ${t('chat.resultSteps', { count: items.length })}`;
  return (
    <div className="process-section">
      <Disclosure summary={summary} open={isOpen} onToggle={setOpen}>
        {steps}
      </Disclosure>
    </div>
  );
});

const Reply = memo(function Reply({ message }: { message: TranscriptMessage }) {
  const { t, find } = useTranslator();
  const isDismissed = useAppStore((state) => state.dismissedAssistantErrorMessages[message.id]);
  const isRunning = useIsRunning();
  const { retryAssistantMessage, dismissAssistantErrorMessage } = useAppStore.getState();
  const { id, content, error } = message;
  return (
    <div className="reply" data-message-id={id}>
      {content.trim() && <Markdown source={content} />}
      {error && !isDismissed && (
        <Notice
          tone="error"
          title={find(`errors.${error.code}`) ?? t('chat.responseError')}
          actions={
            <>
              {!isSendFailure(message) && (
                <Button size="sm" disabled={isRunning} onClick={() => retryAssistantMessage(id)}>
                  {t('chat.retry')}
                </Button>
              )}
              <TooltipButton
                className="icon-btn"
                tooltip={t('chat.dismissError')}
                onClick={() => dismissAssistantErrorMessage(id)}
              >
                <CloseIcon size={14} />
              </TooltipButton>
            </>
          }
        >
          {error.message || t('chat.responseFailed')}
        </Notice>
      )}
    </div>
  );
});

/** All that was done to one file, oldest first. */
function ChangedFile({ path, changes }: { path: string; changes: readonly WorkspaceChange[] }) {
  const { t } = useTranslator();
  const isRunning = useIsRunning();
  const active = changes.filter(({ change }) => change.state === 'active');
  const { additions, deletions } = summarizeWorkspaceChanges(active);
  const rollBack = async () => {
    const { rollbackWorkspaceChange } = useAppStore.getState();
    for (const { message, change } of active.toReversed()) {
      const answer = await rollbackWorkspaceChange(message.id, change.snapshotId);
      if (answer?.status !== 'rolledBack' && answer?.status !== 'alreadyRolledBack') return;
    }
  };
  return (
    <li className={joinClassNames(active.length === 0 && 'rolled-back')}>
      <EditIcon size={14} />
      <span className="changed-file-path truncate" title={path}>
        {path}
      </span>
      <span className="tool-row-chips tabular">
        {active.length > 0 ? (
          <DiffCounts additions={additions} deletions={deletions} />
        ) : (
          t('panel.review.rolledBack')
        )}
      </span>
      {active.length > 0 && active.every(({ change }) => change.reversible) && (
        <TooltipButton
          className="icon-btn"
          tooltip={t('panel.review.rollback')}
          disabled={isRunning}
          onClick={rollBack}
        >
          <UndoIcon size={14} />
        </TooltipButton>
      )}
    </li>
  );
}

/** The files that a turn has changed, each with the way back. */
function ChangedFiles({ changes }: { changes: readonly WorkspaceChange[] }) {
  const { t } = useTranslator();
  const paths = [...new Set(changes.map(({ change }) => change.path))];
  return (
    <section className="changed-files">
      <h3>{t('panel.review.filesChanged', { count: paths.length })}</h3>
      <ul>
        {paths.map((path) => (
          <ChangedFile
            key={path}
            path={path}
            changes={changes.filter(({ change }) => change.path === path)}
          />
        ))}
      </ul>
    </section>
  );
}

function TurnFooter({ turn }: { turn: AssistantTurn }) {
  const { t, language } = useTranslator();
  const isBusy = useIsRunning();
  const last = turnMessages(turn).at(-1);
  const { retryAssistantMessage, forkAssistantMessage } = useAppStore.getState();
  if (!last?.content.trim()) return null;
  const tokens = turnOutputTokens(turn);
  const time = new Date(last.createdAt).toLocaleTimeString(language, { timeStyle: 'short' });
  return (
    <footer className="message-meta tabular">
      <CopyButton text={turnText(turn)} label={t('chat.copy')} />
      <TooltipButton
        className="icon-btn"
        tooltip={t('chat.retry')}
        disabled={isBusy}
        onClick={() => retryAssistantMessage(last.id)}
      >
        <RetryIcon size={14} />
      </TooltipButton>
      <TooltipButton
        className="icon-btn"
        tooltip={t('chat.forkResponse')}
        onClick={() => forkAssistantMessage(last.id)}
      >
        <BranchIcon size={14} />
      </TooltipButton>
      <span>
        {time}
        {last.status === 'aborted' && ` · ${t('chat.subagentStatus.aborted')}`}
        {tokens !== undefined &&
          ` · ${t('chat.usageContextSpent', { count: formatTokenCount(tokens) })}`}
      </span>
    </footer>
  );
}

const toolMessages = ({ parts }: AssistantTurn) =>
  parts.flatMap((part) =>
    part.kind === 'activity' ? part.items.map(({ message }) => message) : [],
  );

export const AssistantTurnRow = memo(function AssistantTurnRow(props: {
  entry: AssistantTurn;
  isActive: boolean;
  runtimeActivity?: RunActivity | undefined;
}) {
  const { entry: turn, isActive: isRunning } = props;
  const { t } = useTranslator();
  const changes = isRunning ? [] : workspaceChangesOf(toolMessages(turn));
  return (
    <article
      className={joinClassNames('message-row assistant', isRunning && 'is-running')}
      aria-label={t('chat.assistantMessage')}
      aria-busy={isRunning || undefined}
    >
      {turn.parts.map((part, index) =>
        part.kind === 'message' ? (
          <Reply key={part.message.id} message={part.message} />
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a turn stay in their places
          <Activity key={index} part={part} isOver={!isRunning} />
        ),
      )}
      {changes.length > 0 && <ChangedFiles changes={changes} />}
      {!isRunning && <TurnFooter turn={turn} />}
    </article>
  );
});
