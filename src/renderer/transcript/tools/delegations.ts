import type { TranscriptMessage } from '#shared/chat';
import { filledText, type JsonRecord, record, recordsOf } from '#shared/values';
import type { ActivityItem, ToolItem } from '../projection/entries.ts';
import { isSubagentToolName, taskControlToolKind } from '../projection/tool-names.ts';
import { numberOf, toolResultRecord } from './tool-result.ts';

/*
 * Facts about a subagent are spread over several calls: the one that runs it, and those that wait
 * for subagents, list or stop them. Here they come together, so that every row says the same.
 */

export const DELEGATION_STATUSES = [
  'running',
  'completed',
  'timed_out',
  'aborted',
  'failed',
  'stopped',
  'denied',
] as const;

export type DelegationStatus = (typeof DELEGATION_STATUSES)[number];

/** Times in milliseconds since the epoch. */
export interface DelegationTiming {
  startedAt?: number;
  completedAt?: number;
}

/** States and times of subagents, by delegation. */
export type DelegationStatuses = ReadonlyMap<string, DelegationStatus>;
export type DelegationTimings = ReadonlyMap<string, DelegationTiming>;

const statusOf = (value: unknown) => DELEGATION_STATUSES.find((status) => status === value);

/** A stopped subagent does not run, even if the list still says so. */
function stoppedStatus({ status }: JsonRecord): DelegationStatus {
  const known = statusOf(status);
  return known && known !== 'running' ? known : 'stopped';
}

const isPast = (value: unknown): value is number => (numberOf(value) ?? -1) >= 0;

function timingOf({ startedAt, completedAt }: JsonRecord): DelegationTiming {
  return { ...(isPast(startedAt) && { startedAt }), ...(isPast(completedAt) && { completedAt }) };
}

const toolMessages = (items: readonly ActivityItem[]): TranscriptMessage[] =>
  items.flatMap((item) => (item.kind === 'tool' ? [item.message] : []));

const runsSubagent = ({ toolName }: TranscriptMessage) => isSubagentToolName(toolName);

export const isSubagentCallItem = (item: ActivityItem): item is ToolItem =>
  item.kind === 'tool' && runsSubagent(item.message);

export const delegationIdOf = (message: TranscriptMessage): string | undefined =>
  filledText(toolResultRecord(message).delegationId);

/** The name of the call's subagent; empty when it has none. */
export const subagentAgentName = ({ message, delegate }: Pick<ToolItem, 'message' | 'delegate'>) =>
  delegate?.agentName ?? filledText(record(message.toolArgs)?.agent) ?? '';

/** The latest state of every subagent. Once the turn is over, none runs any more. */
export function delegationStatuses(
  items: readonly ActivityItem[],
  { turnLive = true }: { turnLive?: boolean } = {},
): DelegationStatuses {
  const statuses = new Map<string, DelegationStatus>();
  const note = (id: unknown, status: DelegationStatus | undefined) => {
    if (filledText(id) && status) statuses.set(String(id), status);
  };
  const messages = toolMessages(items);
  for (const message of messages) {
    if (runsSubagent(message)) continue;
    const { delegations, stopped } = toolResultRecord(message);
    for (const entry of recordsOf(delegations)) note(entry.delegationId, statusOf(entry.status));
    for (const entry of recordsOf(stopped)) note(entry.delegationId, stoppedStatus(entry));
  }
  for (const message of messages.filter(runsSubagent)) {
    const { delegationId, status } = toolResultRecord(message);
    if (status !== 'running') note(delegationId, statusOf(status));
    const id = filledText(delegationId);
    if (!turnLive && id && (statuses.get(id) ?? 'running') === 'running') {
      statuses.set(id, 'aborted');
    }
  }
  return statuses;
}

export function delegationTimings(items: readonly ActivityItem[]): DelegationTimings {
  const timings = new Map<string, DelegationTiming>();
  const note = (entry: JsonRecord) => {
    const id = filledText(entry.delegationId);
    const timing = timingOf(entry);
    if (id && Object.keys(timing).length > 0) timings.set(id, { ...timings.get(id), ...timing });
  };
  for (const message of toolMessages(items)) {
    const result = toolResultRecord(message);
    if (runsSubagent(message)) note(result);
    for (const entry of recordsOf(result.delegations)) note(entry);
    for (const entry of recordsOf(result.stopped)) note(entry);
  }
  return timings;
}

/**
 * The time from the first start to the last end; without an end as long as one of them has none.
 */
export function delegationSpan(
  items: readonly ToolItem[],
  timings: DelegationTimings,
): DelegationTiming {
  const spans = items.flatMap(({ message }) => {
    const id = delegationIdOf(message);
    return id ? [{ ...timingOf(toolResultRecord(message)), ...timings.get(id) }] : [];
  });
  const starts = spans.flatMap(({ startedAt }) => startedAt ?? []);
  const ends = spans.flatMap(({ completedAt }) => completedAt ?? []);
  return {
    ...(starts.length > 0 && { startedAt: Math.min(...starts) }),
    ...(ends.length > 0 && ends.length === spans.length && { completedAt: Math.max(...ends) }),
  };
}

/** The state of the subagent that a call runs. */
export function delegationStatusOf(
  message: TranscriptMessage,
  statuses: DelegationStatuses,
): DelegationStatus {
  const known = statuses.get(delegationIdOf(message) ?? '');
  const own = known ?? statusOf(toolResultRecord(message).status);
  if (own) return own;
  switch (message.toolStatus) {
    case 'running':
    case 'denied':
      return message.toolStatus;
    case 'error':
      return 'failed';
    default:
      return 'completed';
  }
}

/** Whether a call is under way whose subagent is not there yet. */
export const isCreatingSubagent = (message: TranscriptMessage): boolean =>
  message.toolStatus === 'running' && !delegationIdOf(message);

const ISSUES: readonly DelegationStatus[] = ['failed', 'denied'];
const WARNINGS: readonly DelegationStatus[] = ['timed_out', 'aborted', 'stopped'];

export const isDelegationIssue = (status: DelegationStatus) => ISSUES.includes(status);

export function delegationCounts(items: readonly ToolItem[], statuses: DelegationStatuses) {
  const all = items.map(({ message }) => delegationStatusOf(message, statuses));
  const running = all.filter((status) => status === 'running').length;
  return {
    total: all.length,
    finished: all.length - running,
    running,
    issues: all.filter(isDelegationIssue).length,
    warnings: all.filter((status) => WARNINGS.includes(status)).length,
  };
}

/** One subagent in the answer of a call that looks after several. */
export interface TaskControlEntry {
  delegationId: string;
  /** Empty when the answer does not name it. */
  agentName: string;
  status: DelegationStatus;
  durationMs?: number;
}

export function taskControlEntries(message: TranscriptMessage): TaskControlEntry[] {
  if (!taskControlToolKind(message.toolName)) return [];
  const { delegations, stopped } = toolResultRecord(message);
  const read = (entry: JsonRecord, status: DelegationStatus): TaskControlEntry[] => {
    const delegationId = filledText(entry.delegationId);
    if (!delegationId) return [];
    const { startedAt, completedAt } = timingOf(entry);
    const isTimed = startedAt !== undefined && completedAt !== undefined;
    const agentName = filledText(entry.agent) ?? '';
    return [
      {
        delegationId,
        agentName,
        status,
        ...(isTimed && { durationMs: Math.max(0, completedAt - startedAt) }),
      },
    ];
  };
  return [
    ...recordsOf(delegations).flatMap((entry) => read(entry, statusOf(entry.status) ?? 'running')),
    ...recordsOf(stopped).flatMap((entry) => read(entry, stoppedStatus(entry))),
  ];
}

/** "review ×2, docs" */
export function agentNamesSummary(entries: readonly TaskControlEntry[]): string {
  const counts = new Map<string, number>();
  for (const { agentName } of entries) {
    if (agentName) counts.set(agentName, (counts.get(agentName) ?? 0) + 1);
  }
  return [...counts].map(([name, count]) => (count > 1 ? `${name} ×${count}` : name)).join(', ');
}

/** One state for them all: what still runs, then what went wrong. */
export function taskControlStatus(
  entries: readonly TaskControlEntry[],
): DelegationStatus | undefined {
  const statuses = entries.map(({ status }) => status);
  if (statuses.includes('running')) return 'running';
  return (
    statuses.find(isDelegationIssue) ??
    statuses.find((status) => status !== 'completed') ??
    statuses[0]
  );
}
