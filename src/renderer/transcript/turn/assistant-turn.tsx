/*
 * Draws all that the agent did and said between two messages of the user. The parts of a turn are
 * split into the process, which goes into its own section, and the responses below it; one
 * function draws both kinds. States and times of subagents are gathered over the whole turn and
 * handed to each group of steps, since a later group may tell of a subagent that an earlier one
 * started. Pictures stand outside the process section. Changed files, the way the turn ended and
 * the footer come only once the agent is done.
 */
import './assistant-turn.css';
import { memo, useContext, useMemo, useRef, useState } from 'react';
import { focusComposer } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { BranchIcon, joinClassNames, RefreshIcon, TooltipButton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { hasText, type RunActivity, type TranscriptMessage, type TurnEnd } from '#shared/chat';
import { useCopyActions, useTranscriptContextMenu } from '../context-menu.tsx';
import { GeneratedImagePathsContext, generatedImagePaths } from '../generated-image-paths.ts';
import { type CopiedText, readMessageText } from '../message/copied-text.ts';
import { CopyButton, MessageMeta, MessageTimestamp } from '../message-meta.tsx';
import type { AssistantTurn, TurnPart } from '../projection/entries.ts';
import { reuseEqualMap } from '../projection/reuse.ts';
import {
  joinTexts,
  turnMessages,
  turnOutputTokens,
  turnResponseDuration,
  turnUsage,
} from '../projection/turns.ts';
import { TranscriptSession, useAwaitsDecision, useIsKeptHere } from '../session.ts';
import {
  ActivityGroup,
  delegationStatuses,
  delegationTimings,
  GeneratedImages,
  isMediaCall,
  TurnChanges,
} from '../tools/index.ts';
import { LitRule } from './lit-rule.tsx';
import { TurnProcessSection } from './process-section.tsx';
import { TurnEndLine } from './turn-end.tsx';
import { AssistantTurnFragment } from './turn-fragment.tsx';
import { assistantTurnMenuItems } from './turn-menu.ts';
import { activityItems, isComplete, metaMessage, splitTurnParts } from './turn-parts.ts';

/** The earlier map for as long as the next ones say the same. */
function useKeptMap<Key, Value>(
  next: ReadonlyMap<Key, Value>,
  equal?: (left: Value | undefined, right: Value) => boolean,
): ReadonlyMap<Key, Value> {
  // Setting state while rendering makes React render this component again at once, before its
  // children. That ends only because the kept map then equals the next one; an `equal` that never
  // holds would loop.
  const [kept, setKept] = useState(next);
  const reused = reuseEqualMap(kept, next, equal);
  if (reused !== kept) setKept(reused);
  return reused;
}

interface Timing {
  startedAt?: number;
  completedAt?: number;
}

/**
 * Compares by value, so that timings built anew with the same numbers do not replace the kept map.
 */
const sameTiming = (left: Timing | undefined, right: Timing) =>
  left?.startedAt === right.startedAt && left?.completedAt === right.completedAt;

/** How a turn ended, unless that was well. Its last message says so, or was cut short itself. */
function endOf(parts: readonly TurnPart[]): TurnEnd | undefined {
  // The last part may be a message or a group of steps, whose last step then speaks for it. A
  // `turnEnd` goes before the message's own status. A turn without parts has no end to tell.
  const last = parts.at(-1);
  const message = last?.kind === 'message' ? last.message : last?.items.at(-1)?.message;
  if (message?.turnEnd) return message.turnEnd;
  return message?.status === 'aborted' ? { status: 'aborted' } : undefined;
}

/** The actions for an answer, and how it was made. */
function TurnFooter(props: {
  turn: AssistantTurn;
  messages: TranscriptMessage[];
  answer: CopiedText;
}) {
  const { turn, messages, answer } = props;
  const { t } = useTranslator();
  const awaitsDecision = useAwaitsDecision();
  const canRetry = useIsKeptHere();
  // Read without subscribing, as only actions are taken from the store.
  const { retryAssistantMessage, forkAssistantMessage } = useAppStore.getState();
  // An error names the model itself.
  const meta = messages.at(-1)?.error ? undefined : metaMessage(messages);
  // Time, fork and retry all refer to the last message with text, even if steps without any follow
  // it.
  const last = messages.findLast(({ content }) => hasText(content));
  // Kept back until the messages are complete, so an unfinished answer has no buttons. The model
  // and its usage may still be shown then.
  const complete = isComplete(messages) ? last : undefined;
  if (!meta && !complete) return null;
  return (
    <footer className="turn-footer">
      {meta && (
        <MessageMeta
          modelId={meta.modelId ?? messages.findLast(({ usage }) => usage)?.modelId}
          usage={turnUsage(turn)}
          responseDurationMs={turnResponseDuration(turn)}
          responseOutputTokens={turnOutputTokens(turn)}
        />
      )}
      {complete && (
        <>
          <MessageTimestamp createdAt={complete.createdAt} />
          <CopyButton text={answer} label={t('chat.copy')} />
          <TooltipButton
            className="icon-btn"
            tooltip={t('chat.forkResponse')}
            onClick={() => forkAssistantMessage(complete.id)}
          >
            <BranchIcon size={14} />
          </TooltipButton>
          {canRetry && (
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.retry')}
              disabled={awaitsDecision}
              onClick={() => {
                // The answer goes, and this button with it.
                focusComposer();
                void retryAssistantMessage(complete.id);
              }}
            >
              <RefreshIcon size={14} />
            </TooltipButton>
          )}
        </>
      )}
    </footer>
  );
}

export interface AssistantTurnRowProps {
  entry: AssistantTurn;
  /** The agent is still at it. */
  isActive: boolean;
  /** The latest turn's failure is told below it, not in it. */
  isLatest?: boolean;
  /**
   * Reaches only the group at work, and only while it is the last part of the turn.
   */
  runtimeActivity?: RunActivity | undefined;
}

/** The agent's steps and texts between two messages of the user. */
export const AssistantTurnRow = memo(function AssistantTurnRow(props: AssistantTurnRowProps) {
  // `memo` compares the props by identity, so a turn that has not changed must come as the same
  // `entry` object to be left undrawn.
  const { entry: turn, isActive, isLatest = false, runtimeActivity } = props;
  const { t } = useTranslator();
  const openMenu = useTranscriptContextMenu();
  const actions = useCopyActions();
  const canRetry = useIsKeptHere();
  const awaitsDecision = useAwaitsDecision();
  const row = useRef<HTMLElement>(null);
  const { parts } = turn;
  const { process, responses } = useMemo(() => splitTurnParts(parts), [parts]);
  // The memos below depend on this array. Built anew with each render, it would make them all run
  // again.
  const items = useMemo(() => activityItems(parts), [parts]);
  // Every group gets this map. The steps change often while the agent works, the states of
  // subagents seldom, so the earlier map is kept to give the groups the same prop.
  const statuses = useKeptMap(
    useMemo(() => delegationStatuses(items, { turnLive: isActive }), [items, isActive]),
  );
  const timings = useKeptMap(
    useMemo(() => delegationTimings(items), [items]),
    sameTiming,
  );
  const imagePaths = useMemo(() => generatedImagePaths(items), [items]);
  const messages = turnMessages(turn);
  const sessionId = useContext(TranscriptSession) ?? '';
  // A function, so the texts are read when they are copied and not with each render. `Promise.all`
  // keeps the order of the messages, whichever is read first.
  const answer = async () =>
    joinTexts(await Promise.all(messages.map((message) => readMessageText(sessionId, message))));
  // Not always the last part: in steps, text, steps, text it is the third, which is the last group
  // but no longer at work.
  const lastActivity = parts.findLast((part) => part.kind === 'activity');
  const isStreaming = isActive && messages.some(({ status }) => status === 'streaming');
  const end = isActive ? undefined : endOf(parts);
  // Only an error can be told elsewhere, by one of the messages or, for the latest turn, below it.
  // A turn that was aborted gets its line in any case.
  const isTold = end?.status === 'error' && (isLatest || messages.some(({ error }) => error));

  const draw = (part: TurnPart) => {
    if (part.kind === 'message') {
      const { message } = part;
      // A message may still be marked as streaming when the turn is over. Both must hold for it to
      // be drawn as being written.
      const isWritten = isActive && message.status === 'streaming';
      return <AssistantTurnFragment key={message.id} message={message} streaming={isWritten} />;
    }
    // Compared by identity, so `splitTurnParts` has to hand on the very objects in `parts`; with
    // copies no group would be at work.
    const isAtWork = isActive && part === parts.at(-1);
    return (
      <ActivityGroup
        key={part.id}
        id={part.id}
        items={part.items}
        endedAt={part.endedAt}
        isActive={isAtWork}
        isLast={part === lastActivity}
        runtimeActivity={isAtWork ? runtimeActivity : undefined}
        turnDelegationStatuses={statuses}
        turnDelegationTimings={timings}
      />
    );
  };

  const openTurnMenu = (event: React.MouseEvent) => {
    // Taken when the menu opens, so the row need not subscribe to the store for it.
    const { retryAssistantMessage, forkAssistantMessage } = useAppStore.getState();
    // The same message that the footer acts on: the last one with text.
    const answered = messages.findLast(({ content }) => hasText(content))?.id ?? '';
    // Looked up in the page only when called, as fragments come and go while the turn is drawn.
    const bubbles = () => [
      ...(row.current?.querySelectorAll<HTMLElement>('.assistant-turn-fragment') ?? []),
    ];
    openMenu(event, {
      label: t('chat.messageMenu'),
      items: assistantTurnMenuItems({
        t,
        text: messages.some(({ content }) => hasText(content)) ? answer : undefined,
        // The last fragment in the page, or null where none is drawn.
        selectTarget: () => bubbles().at(-1) ?? null,
        complete: !isActive && isComplete(messages),
        canRetry,
        awaitsDecision,
        actions,
        onRegenerate: () => void retryAssistantMessage(answered),
        onBranch: () => void forkAssistantMessage(answered),
      }),
    });
  };

  return (
    <article
      ref={row}
      className={joinClassNames('message-row assistant assistant-turn', isStreaming && 'streaming')}
      aria-label={t('chat.assistantMessage')}
      aria-busy={isActive || undefined}
      data-minimap-id={turn.anchorId}
      data-row-role="assistant"
      onContextMenu={openTurnMenu}
    >
      <GeneratedImagePathsContext value={imagePaths}>
        <TurnProcessSection
          turn={turn}
          processParts={process}
          delegationStatuses={statuses}
          isActive={isActive}
        >
          {() => process.map(draw)}
        </TurnProcessSection>
        {responses.map(draw)}
      </GeneratedImagePathsContext>
      {items.map(
        ({ message }) =>
          isMediaCall(message) && <GeneratedImages key={message.id} message={message} />,
      )}
      {!isActive && <TurnChanges items={items} />}
      {end && !isTold && <TurnEndLine end={end} />}
      {!isActive && <TurnFooter turn={turn} messages={messages} answer={answer} />}
      {isActive && <LitRule />}
    </article>
  );
});
