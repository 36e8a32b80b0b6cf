/*
 * Reads the record of a file change out of a tool message's untyped result, sums such changes up
 * and rewrites their state. workspaceChangeOf checks the record member by member and gives up with
 * null when a required one is unusable; workspaceChangesOf runs it over a list and keeps each
 * message beside its change for summarizeWorkspaceChanges to count. withReviewState works on the
 * raw message instead, so its result can be parsed again. No function here alters its input.
 */
import type { TranscriptMessage } from '#shared/chat';
import type { DiffHunk, WorkspaceChangeReview } from '#shared/host';
import { listOf, record, trimmed } from '#shared/values';

const OPERATIONS = ['write', 'edit', 'delete'] as const;
const STATUSES = ['added', 'modified', 'deleted'] as const;
const STATES = ['active', 'rolledBack'] as const;
const LINE_TYPES = ['add', 'del', 'context'] as const;

const oneOf = <Value>(values: readonly Value[], value: unknown) =>
  values.find((known) => known === value);
/**
 * Trimming only decides whether there is any text; the value itself is returned untrimmed, so a
 * path keeps its outer spaces.
 */
const textOf = (value: unknown) => (trimmed(value) ? String(value) : undefined);
/**
 * Zero is a valid count, so callers must compare with undefined. -1, 1.5 and the string '3' all
 * give undefined.
 */
const countOf = (value: unknown) =>
  Number.isInteger(value) && Number(value) >= 0 ? Number(value) : undefined;

/**
 * Gives a list of one or none, so that flatMap drops an unreadable line and keeps the rest. Empty
 * text passes, since a blank line is part of a diff.
 */
function parseLine(value: unknown): DiffHunk['lines'] {
  const line = record(value);
  const type = oneOf(LINE_TYPES, line?.type);
  return type && typeof line?.text === 'string' ? [{ type, text: line.text }] : [];
}

function parseReviewHunks(value: unknown): DiffHunk[] {
  return listOf(value).flatMap((entry) => {
    const hunk = record(entry);
    const header = textOf(hunk?.header);
    // Only this hunk is dropped, not the whole change. A hunk whose lines are all unreadable
    // stays, with an empty list.
    if (!header || !Array.isArray(hunk?.lines)) return [];
    return [{ header, lines: hunk.lines.flatMap(parseLine) }];
  });
}

/**
 * The change that a tool call made to a file of the project; null for every other message, and for
 * a record that this version cannot read.
 */
export function workspaceChangeOf(message: TranscriptMessage): WorkspaceChangeReview | null {
  const { role, toolStatus, toolResult } = message;
  if (role !== 'tool' || toolStatus !== 'success') return null;
  const details = record(record(toolResult)?.details);
  const review = details?.root === 'workspace' ? record(details.review) : undefined;
  if (review?.version !== 1) return null;

  const snapshotId = textOf(review.snapshotId);
  const messageId = textOf(review.messageId);
  const path = textOf(review.path);
  const operation = oneOf(OPERATIONS, review.operation);
  const status = oneOf(STATUSES, review.status);
  const state = oneOf(STATES, review.state);
  const additions = countOf(review.additions);
  const deletions = countOf(review.deletions);
  if (!snapshotId || !messageId || !path || !operation || !status || !state) return null;
  // Kept apart from the truth tests above because 0 is falsy: a change with 0 additions and 4
  // deletions must pass.
  if (additions === undefined || deletions === undefined) return null;
  return {
    version: 1,
    snapshotId,
    messageId,
    path,
    operation,
    status,
    state,
    additions,
    deletions,
    hunks: parseReviewHunks(review.hunks),
    ...(review.binary === true && { binary: true }),
    ...(review.truncated === true && { truncated: true }),
    reversible: review.reversible === true,
  };
}

export interface WorkspaceChange {
  message: TranscriptMessage;
  change: WorkspaceChangeReview;
}

export function workspaceChangesOf(messages: readonly TranscriptMessage[]): WorkspaceChange[] {
  return messages.flatMap((message) => {
    const change = workspaceChangeOf(message);
    return change ? [{ message, change }] : [];
  });
}

/** Adds changes up. Those taken back still count with their lines. */
export function summarizeWorkspaceChanges(
  items: readonly (WorkspaceChange | WorkspaceChangeReview)[],
) {
  // The member `change` tells a pair with its message from a bare review.
  const changes = items.map((item) => ('change' in item ? item.change : item));
  const sum = (member: 'additions' | 'deletions') =>
    changes.reduce((total, change) => total + change[member], 0);
  // Of three changes with 5, 2 and 1 additions, one rolled back, activeCount is 2 and additions is
  // still 8.
  const rolledBackCount = changes.filter(({ state }) => state === 'rolledBack').length;
  return {
    changeCount: changes.length,
    activeCount: changes.length - rolledBackCount,
    rolledBackCount,
    additions: sum('additions'),
    deletions: sum('deletions'),
  };
}

/** The row of a call whose change was taken back, or made again. */
export function withReviewState(
  message: TranscriptMessage,
  state: WorkspaceChangeReview['state'],
): TranscriptMessage {
  const toolResult = record(message.toolResult);
  const details = record(toolResult?.details);
  const review = record(details?.review);
  // Without a review the very same message object comes back. Otherwise each level down to the
  // state is copied.
  if (!review) return message;
  return {
    ...message,
    toolResult: { ...toolResult, details: { ...details, review: { ...review, state } } },
  };
}
