/*
 * Draws one turn of the assistant as an article: its parts in order, each a reply or a group of
 * tool activity, then the files it changed and a footer. AssistantTurnRow gathers the workspace
 * changes from the tool messages, and ChangedFiles splits them by path into one ChangedFile each.
 * The file list and the footer wait until the turn is no longer active. Rollback, retry and fork
 * go through the app store; the buttons for rollback and retry are disabled while something runs.
 */
import './assistant-turn.css';
import { memo } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  BranchIcon,
  EditIcon,
  joinClassNames,
  RetryIcon,
  TooltipButton,
  UndoIcon,
} from '#renderer/kit';
import {
  summarizeWorkspaceChanges,
  useAppStore,
  type WorkspaceChange,
  workspaceChangesOf,
} from '#renderer/store';
import type { RunActivity, TranscriptMessage } from '#shared/chat';
import { formatTokenCount } from '#shared/models';
import { Markdown } from './markdown/index.ts';
import { CopyButton } from './message-meta.tsx';
import type { AssistantTurn } from './projection/entries.ts';
import { turnMessages, turnOutputTokens, turnText } from './projection/turns.ts';
import { useIsRunning } from './session.ts';
import { ActivityGroup, AssistantErrorBlock, DiffCounts } from './tools/index.ts';

/**
 * Content of nothing but white space draws no Markdown, but the error block still gets the
 * message, so a reply that failed before its first word can show why.
 */
const Reply = memo(function Reply({ message }: { message: TranscriptMessage }) {
  const { id, content } = message;
  return (
    <div className="reply" data-message-id={id}>
      {content.trim() && <Markdown source={content} />}
      <AssistantErrorBlock message={message} />
    </div>
  );
});

/** All that was done to one file, oldest first. */
function ChangedFile({ path, changes }: { path: string; changes: readonly WorkspaceChange[] }) {
  const { t } = useTranslator();
  const isRunning = useIsRunning();
  // Changes in any other state drop out of the counts and of the rollback. When none is left, the
  // row is marked as rolled back and loses its button.
  const active = changes.filter(({ change }) => change.state === 'active');
  const { additions, deletions } = summarizeWorkspaceChanges(active);
  // The button for this appears only when every active change is reversible, so a file is not
  // offered a rollback that is known to stop halfway.
  const rollBack = async () => {
    const { rollbackWorkspaceChange } = useAppStore.getState();
    // Newest first, one at a time, because each change was made on top of the one before it. With
    // changes A, B and C the order is C, B, A; if B gets any answer but the two accepted ones, the
    // loop ends and A stays as it is. An already rolled back change counts as done, so a second
    // try can go on past it.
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
  // A Set keeps the order of first appearance, so files stand in the order in which the turn first
  // touched them. Changes to a.ts, b.ts and a.ts again give two rows, the first with two changes.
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

/**
 * Retry and fork both start from the last message of the turn, while copying takes the text of the
 * whole turn.
 */
function TurnFooter({ turn }: { turn: AssistantTurn }) {
  const { t, language } = useTranslator();
  const isBusy = useIsRunning();
  const last = turnMessages(turn).at(-1);
  const { retryAssistantMessage, forkAssistantMessage } = useAppStore.getState();
  // Decided by the last message alone: a turn without messages, or one that ends in a blank
  // message, gets no footer even if earlier replies have text. The hooks stand above this return
  // because they must run on each render.
  if (!last?.content.trim()) return null;
  // Undefined leaves the count out; a count of 0 would still be shown.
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

/**
 * Reply parts add nothing here. The order of parts and of their items is kept.
 */
const toolMessages = ({ parts }: AssistantTurn) =>
  parts.flatMap((part) =>
    part.kind === 'activity' ? part.items.map(({ message }) => message) : [],
  );

/**
 * A group of activity is keyed by its first item's message, so it keeps its state while items are
 * added at its end. Only the last part can be active, and only while the turn itself is.
 */
export const AssistantTurnRow = memo(function AssistantTurnRow(props: {
  entry: AssistantTurn;
  isActive: boolean;
  runtimeActivity?: RunActivity | undefined;
}) {
  const { entry: turn, isActive: isRunning } = props;
  const { t } = useTranslator();
  // The empty list during an active turn is what keeps the changed files hidden until it ends.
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
          <ActivityGroup
            key={`steps ${part.items[0]?.message.id}`}
            items={part.items}
            endedAt={part.endedAt}
            isActive={isRunning && index === turn.parts.length - 1}
            isLast={index === turn.parts.length - 1}
            runtimeActivity={props.runtimeActivity}
          />
        ),
      )}
      {changes.length > 0 && <ChangedFiles changes={changes} />}
      {!isRunning && <TurnFooter turn={turn} />}
    </article>
  );
});
