/*
 * Sums up an agent's steps: which have failed, how a group is labelled, what its closed line
 * previews and how long a turn took. The functions keep no state and read the steps as given.
 * Failure is judged in two ways, by the delegation states for subagent calls and by the message or
 * search round for other steps. The time span treats missing or unreadable dates as absent, so a
 * partly dated turn still gets a start and an end.
 */
import { messageThinking } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import type { AppSettings } from '#shared/settings';
import type { TextKey } from '#shared/texts';
import { filledText } from '#shared/values';
import type { ActivityItem, ActivityPart, MessageEntry } from '../projection/entries.ts';
import { taskControlToolKind, toolKind } from '../projection/tool-names.ts';
import { toolCallSummary } from '../projection/tool-summaries.ts';
import {
  agentNamesSummary,
  type DelegationStatuses,
  delegationStatusOf,
  isDelegationIssue,
  isSubagentCallItem,
  taskControlEntries,
} from './delegations.ts';
import { runOutcome } from './tool-state.ts';

export type ThinkingDisplayMode = NonNullable<AppSettings['thinkingDisplayMode']>;

/**
 * Settings that are missing or hold an unknown value count as detailed.
 */
export const normalizeThinkingDisplayMode = (mode: unknown): ThinkingDisplayMode =>
  mode === 'compact' ? 'compact' : 'detailed';

/** The model thinks, and has not begun to answer. */
export const isThinkingPlaceholder = (message: TranscriptMessage, streaming: boolean): boolean =>
  streaming && message.status === 'streaming' && message.content.trim() === '';

/** Whether a step has failed. */
export function hasActivityIssue(item: ActivityItem): boolean {
  if (item.kind === 'thinking') return false;
  if (item.kind === 'hostedSearch') return item.round.status === 'failed';
  // The stated result is asked first. A command may still have failed without such a mark, and so
  // its outcome is looked at as well.
  const { toolStatus, toolName, isError } = item.message;
  if (toolStatus === 'error' || toolStatus === 'denied' || isError) return true;
  return toolKind(toolName) === 'run' && runOutcome(item.message) === 'failed';
}

export interface ActivitySummary {
  label: Extract<TextKey, `chat.activity${string}`>;
  /** The number in the label. */
  count: number;
  /**
   * All steps other than thoughts, hosted searches and subagent calls included.
   */
  tools: number;
  thinking: number;
  issues: number;
}

const isCommand = (item: ActivityItem) =>
  item.kind === 'tool' && toolKind(item.message.toolName) === 'run';
const isSearch = (item: ActivityItem) =>
  item.kind === 'hostedSearch' ||
  (item.kind === 'tool' && toolKind(item.message.toolName) === 'search');

/** A row of steps in a few words. */
export function activitySummary(
  items: readonly ActivityItem[],
  statuses: DelegationStatuses = new Map(),
): ActivitySummary {
  // Thoughts do not affect the label as long as there is any other step.
  const steps = items.filter(({ kind }) => kind !== 'thinking');
  const thinking = items.length - steps.length;
  // A subagent call is judged by the state of its task and not by the message of the call. With
  // the default empty map, that state rests on what delegationStatusOf makes of the message.
  const hasIssue = (item: ActivityItem) =>
    isSubagentCallItem(item)
      ? isDelegationIssue(delegationStatusOf(item.message, statuses))
      : hasActivityIssue(item);
  let label: ActivitySummary['label'] = 'chat.activityTools';
  // This test must come first, because every() is true for an empty list and thoughts alone would
  // be labelled as commands. A mixture of kinds keeps the general label.
  if (steps.length === 0) label = 'chat.activityThinking';
  else if (steps.every(isCommand)) label = 'chat.activityCommands';
  else if (steps.every(isSearch)) label = 'chat.activitySearches';
  // Two commands and one thought give a count of 2, with 2 tools and 1 thought. Three thoughts
  // alone give a count of 3 and 0 tools.
  return {
    label,
    count: steps.length || thinking,
    tools: steps.length,
    thinking,
    issues: items.filter(hasIssue).length,
  };
}

/** Thoughts for a single line, where headings, bold words and code look like all others. */
export const withoutMarks = (thoughts: string): string =>
  thoughts.replace(/^[ \t]*#+\s+/gm, ' ').replace(/\*\*|`+/g, '');

/** The subject of a step, for the line of a closed group. */
export function activityPreview(item: ActivityItem): string {
  // A search whose query has no text gives an empty preview.
  if (item.kind === 'hostedSearch') return filledText(item.round.query) ?? '';
  const { message } = item;
  if (item.kind === 'thinking') {
    const lines = messageThinking(message).split('\n');
    // The last line that is not blank shows where the thinking has got to. Once its marks are
    // gone, **Check** `a` reads as Check a.
    const last = lines.findLast((line) => line.trim()) ?? '';
    return withoutMarks(last).trim();
  }
  // Calls that steer tasks are told by the names of their agents, all others by their arguments.
  return taskControlToolKind(message.toolName)
    ? agentNamesSummary(taskControlEntries(message))
    : toolCallSummary(message.toolName, message.toolArgs);
}

const timeOf = (date: string | undefined): number | undefined => {
  // A missing date is parsed as an empty string, which gives NaN just as an unreadable one does.
  // Both become undefined, so that no NaN gets into the sums below.
  const time = Date.parse(date ?? '');
  return Number.isNaN(time) ? undefined : time;
};

/**
 * The time from the first message of a turn to the end of its last, in milliseconds since the
 * epoch.
 */
export function turnTimeSpan(
  parts: readonly (MessageEntry | Pick<ActivityPart, 'kind' | 'items'>)[],
): { startedAt?: number; endedAt?: number } {
  const messages = parts.flatMap((part) =>
    part.kind === 'message' ? [part.message] : part.items.map(({ message }) => message),
  );
  // Undated messages vanish here, as flatMap adds nothing for an empty list. The ?? keeps a time
  // of 0, which is a valid one.
  const starts = messages.flatMap(({ createdAt }) => timeOf(createdAt) ?? []);
  // Without any start there is no span, and both fields stay absent.
  if (starts.length === 0) return {};
  // The earliest start is searched for, so the messages need not be in order of time.
  const startedAt = starts.reduce((first, start) => Math.min(first, start));
  // The end begins at the start and can only grow, so it never lies before it. Messages begun at
  // 1000 and 5000, the second lasting 2000, give a span from 1000 to 7000.
  return {
    startedAt,
    endedAt: messages.reduce(
      (last, message) => Math.max(last, endOf(message, startedAt)),
      startedAt,
    ),
  };
}

function endOf(message: TranscriptMessage, otherwise: number): number {
  const begun = timeOf(message.createdAt);
  const duration = message.role === 'tool' ? message.toolDurationMs : message.responseDurationMs;
  // A message without a start falls back to the start of the turn, and its duration is not added.
  // Missing, NaN or negative durations count as 0.
  const lasted = begun === undefined ? otherwise : begun + Math.max(0, duration || 0);
  // A readable completion time wins over the sum of start and duration.
  return timeOf(message.toolCompletedAt) ?? lasted;
}
