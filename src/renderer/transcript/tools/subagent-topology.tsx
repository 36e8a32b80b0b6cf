/*
 * Lists subagents as buttons that open their tabs in the work panel. SubagentTopology looks up the
 * status and timing of an item and hands them to a memoized SubagentNode, which works out the
 * name, model, task and duration from the message. The store decides whether a node counts as
 * open, so there is no disclosure state here. A search hit takes the same path as a click, with a
 * module-level variable keeping it from being followed again on later renders.
 */
import './subagent-topology.css';
import { memo, useEffect, useId } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames, type Status, StatusMark, TooltipButton } from '#renderer/kit';
import { subagentTab, useAppStore, workPanelSurfaceId } from '#renderer/store';
import { THINKING_LEVELS, type TranscriptMessage } from '#shared/chat';
import { legibleName } from '#shared/legible';
import { cutText, filledText } from '#shared/values';
import { formatDurationSeconds } from '../projection/durations.ts';
import type { ToolItem } from '../projection/entries.ts';
import { sameDelegateGroup } from '../projection/reuse.ts';
import { prettyToolName } from '../projection/tool-names.ts';
import { toolCallSummary, toolSummaryArgValue } from '../projection/tool-summaries.ts';
import { useRevealRequest } from '../search/search-target.ts';
import { useNow } from '../use-now.ts';
import {
  type DelegationStatus,
  type DelegationStatuses,
  type DelegationTiming,
  type DelegationTimings,
  delegationCounts,
  delegationIdOf,
  delegationStatusOf,
  isCreatingSubagent,
  subagentAgentName,
} from './delegations.ts';
import { toolResultRecord } from './tool-result.ts';

/**
 * Reduces the outcomes to the marks that StatusMark draws: a timeout and a denial look like a
 * failure, an abort like a stop. The exact outcome is still told by the status text. The Record
 * type makes a new DelegationStatus a compile error until it has a mark here.
 */
const MARKS: Record<DelegationStatus, Status> = {
  running: 'running',
  completed: 'completed',
  timed_out: 'failed',
  failed: 'failed',
  denied: 'failed',
  aborted: 'stopped',
  stopped: 'stopped',
};

/** The model that a subagent works with, and how much it thinks. */
function modelLineOf(message: TranscriptMessage): string {
  const { modelId, thinkingLevel } = toolResultRecord(message);
  // Looking the value up in the known levels keeps out anything else that the result may hold. A
  // level of 'off' is left out as well, so the line is then the model alone.
  const level = THINKING_LEVELS.find((known) => known === thinkingLevel && known !== 'off');
  return [filledText(modelId), level].filter(Boolean).join(' ');
}

/** How long a subagent has worked, in seconds. It goes on while it runs. */
function useDuration(
  message: TranscriptMessage,
  timing: DelegationTiming | undefined,
  isRunning: boolean,
): number {
  const now = useNow(isRunning);
  const createdAt = Date.parse(message.createdAt);
  // The creation time of the message stands in only while the subagent is still being created. The
  // check on createdAt drops a date that did not parse, since NaN would spread into the duration.
  const begunAt =
    timing?.startedAt ??
    (isRunning && isCreatingSubagent(message) && createdAt ? createdAt : undefined);
  // Without a start there is nothing to count from, so the recorded duration of the call is used:
  // 2,500 ms gives 2.5 seconds, a missing one 0.
  if (begunAt === undefined) return (message.toolDurationMs ?? 0) / 1000;
  // A subagent that has a start but no end, and no longer runs, gets 0 instead of a time that
  // keeps growing.
  const endedAt = timing?.completedAt ?? (isRunning ? now : begunAt);
  return Math.max(0, endedAt - begunAt) / 1000;
}

/** Searches that were followed already: a tab that was closed since stays so. */
let lastSearch = '';

/** A search hit in a subagent's work opens its tab. */
function useSearchTarget(messageId: string, open: () => void): void {
  const search = useRevealRequest(messageId);
  useEffect(() => {
    // The caller makes a new open function on each render, so this effect runs again each time;
    // the comparison is what stops it from reopening the tab. Being outside the component, the
    // value also outlasts an unmount.
    if (!search || search === lastSearch) return;
    lastSearch = search;
    open();
  }, [search, open]);
}

interface SubagentNodeProps {
  item: ToolItem;
  status: DelegationStatus;
  timing: DelegationTiming | undefined;
}

/**
 * Compares the timing by its two numbers, so a new timing object with the same times causes no
 * redraw. The message is compared by identity and must be replaced, not changed in place. A prop
 * added to the node has to be compared here too, or the row goes stale.
 */
function sameNode(left: SubagentNodeProps, right: SubagentNodeProps): boolean {
  return (
    left.item.message === right.item.message &&
    sameDelegateGroup(left.item.delegate, right.item.delegate) &&
    left.status === right.status &&
    left.timing?.startedAt === right.timing?.startedAt &&
    left.timing?.completedAt === right.timing?.completedAt
  );
}

/** One subagent. What it has done shows beside the conversation. */
const SubagentNode = memo(function SubagentNode({ item, status, timing }: SubagentNodeProps) {
  const { t } = useTranslator();
  const { message, delegate } = item;
  const { toolName, toolArgs, toolCallId, id } = message;
  // The tab goes by the delegation id where there is one. The fallbacks give a call without such
  // an id a tab of its own too.
  const tabId = delegationIdOf(message) ?? toolCallId ?? id;
  // Selects a boolean and not the tab id, so that switching between two other tabs does not redraw
  // this row.
  const isShown = useAppStore(
    ({ workPanelOpen, activeWorkPanelTabId }) =>
      workPanelOpen && activeWorkPanelTabId === subagentTab(tabId).id,
  );
  const isRunning = status === 'running';
  const seconds = useDuration(message, timing, isRunning);
  const agent = subagentAgentName(item);
  const model = modelLineOf(message);
  // Creating is not a status of its own: it is a running call that has not got past its setup, and
  // it changes only the text and the outcome class. The mark stays that of 'running'.
  const isCreating = isRunning && isCreatingSubagent(message);
  const statusText = t(isCreating ? 'chat.subagentCreating' : `chat.subagentStatus.${status}`);
  const task = legibleName(toolCallSummary(toolName, toolArgs));
  const wholeTask = legibleName(cutText(toolSummaryArgValue(toolName, toolArgs), 500));
  const steps = delegate?.items.length ?? 0;
  // Facts that do not apply stay in the list as false, so both places that join them filter first.
  // A time under one second is left out.
  const facts = [
    steps > 0 && t('chat.processingSteps', { count: steps }),
    seconds >= 1 && formatDurationSeconds(seconds),
  ];
  const label = [prettyToolName(toolName), agent, model, statusText].filter(Boolean).join(', ');
  // Reads the store at the time of the call, which needs no subscription to the action.
  const open = () => useAppStore.getState().openSubagentTab(tabId, agent || undefined);
  useSearchTarget(id, open);
  return (
    <li
      className={joinClassNames(
        'tool-row subagent-topology-node',
        `outcome-${isCreating ? 'creating' : status.replace('_', '-')}`,
        isShown && 'open',
      )}
      aria-label={t('common.labelled', { label: t('chat.toolCall'), value: label })}
      data-message-id={id}
    >
      <TooltipButton
        className="subagent-node-button"
        tooltip={[agent || prettyToolName(toolName), model, statusText, wholeTask]
          .filter(Boolean)
          .join(' · ')}
        ariaLabel={[agent || t('chat.subagentUnnamed'), task, ...facts].filter(Boolean).join(', ')}
        aria-expanded={isShown}
        aria-controls={isShown ? workPanelSurfaceId(subagentTab(tabId).id) : undefined}
        onClick={open}
      >
        <StatusMark status={MARKS[status]} label={statusText} />
        <span className="subagent-name">{agent || t('chat.subagentUnnamed')}</span>
        <bdi className="subagent-task truncate">{task}</bdi>
        <span className="subagent-facts tabular">{facts.filter(Boolean).join(' · ')}</span>
      </TooltipButton>
      <span className="sr-only" role="status">
        {statusText}
      </span>
    </li>
  );
}, sameNode);

export interface SubagentTopologyProps {
  items: readonly ToolItem[];
  delegationStatuses: DelegationStatuses;
  delegationTimings: DelegationTimings;
}

/** The subagents that work for the agent, each with where it stands. */
export function SubagentTopology(props: SubagentTopologyProps) {
  const { items, delegationStatuses, delegationTimings } = props;
  const { t } = useTranslator();
  const titleId = useId();
  const { total } = delegationCounts(items, delegationStatuses);
  return (
    <section aria-labelledby={titleId}>
      <p id={titleId} className="sr-only">
        {t('chat.subagentCoordinator')} {t('chat.subagentCoordinating', { count: total })}
      </p>
      <ul aria-label={t('chat.subagentTopology')}>
        {items.map((item) => (
          <SubagentNode
            key={item.message.id}
            item={item}
            status={delegationStatusOf(item.message, delegationStatuses)}
            timing={delegationTimings.get(delegationIdOf(item.message) ?? '')}
          />
        ))}
      </ul>
    </section>
  );
}
