import type { CompactionMark, TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import { isSubagentCall } from './delegates.ts';
import { buildTranscriptEntries, type TranscriptEntry } from './entries.ts';
import { reuseTranscriptEntries } from './reuse.ts';

type Messages = readonly TranscriptMessage[];

/** The rows of a transcript, and the messages that they are made of. */
export interface TranscriptProjection {
  entries: TranscriptEntry[];
  /**
   * All entries but the last, in which the agent writes: the same list for as long as nothing else
   * changes.
   */
  history: TranscriptEntry[];
  visible: TranscriptMessage[];
}

type Rows = Pick<TranscriptProjection, 'entries' | 'visible'>;

function withoutLast(entries: TranscriptEntry[], known: TranscriptEntry[]): TranscriptEntry[] {
  const isSame =
    known.length === Math.max(0, entries.length - 1) &&
    known.every((entry, index) => entry === entries[index]);
  return isSame ? known : entries.slice(0, -1);
}

const NO_MARKS: readonly CompactionMark[] = [];

function firstDifference(left: Messages, right: Messages): number {
  const length = Math.min(left.length, right.length);
  let index = 0;
  while (index < length && left[index] === right[index]) index += 1;
  return index;
}

/** Whether the messages belong to no call that stands before them. */
function standsAlone(messages: Messages): boolean {
  const calls = new Set<string>();
  return messages.every((message) => {
    const { toolCallId, parentToolCallId, toolArgs } = message;
    if (toolCallId) calls.add(toolCallId);
    const isResumed = isSubagentCall(message) && Boolean(record(toolArgs)?.resume);
    return !isResumed && (!parentToolCallId || calls.has(parentToolCallId));
  });
}

/**
 * Projects one transcript again and again as it grows. Whatever still says the same is the same
 * object as before, and only what follows the last prompt before the change is looked at: a word
 * more costs the same in a long conversation as in a short one.
 */
export function createTranscriptProjection() {
  let messages: Messages = [];
  let marks = NO_MARKS;
  let last: TranscriptProjection = { entries: [], history: [], visible: [] };

  /** Projects the changed end anew; nothing when the rows before the change depend on it, too. */
  function projectEnd(next: Messages): Rows | undefined {
    const changed = firstDifference(messages, next);
    const start = messages.findLastIndex(
      ({ role, parentToolCallId }, index) =>
        index < changed && role === 'user' && !parentToolCallId,
    );
    const prompt = messages[start];
    if (!prompt || !standsAlone(messages.slice(start)) || !standsAlone(next.slice(start))) return;
    const entryAt = last.entries.findLastIndex(
      (entry) => entry.kind === 'message' && entry.message === prompt,
    );
    const visibleAt = last.visible.lastIndexOf(prompt);
    const end = buildTranscriptEntries(next.slice(start), marks);
    const before = last.entries.slice(entryAt);
    const entries = reuseTranscriptEntries(before, end.entries);
    return {
      entries: entries === before ? last.entries : [...last.entries.slice(0, entryAt), ...entries],
      visible: [...last.visible.slice(0, visibleAt), ...end.visible],
    };
  }

  function projectAll(next: Messages): Rows {
    const { entries, visible } = buildTranscriptEntries(next, marks);
    return { entries: reuseTranscriptEntries(last.entries, entries), visible };
  }

  return (next: Messages, compactionMarks = NO_MARKS): TranscriptProjection => {
    const hasOtherMarks = compactionMarks !== marks;
    if (next === messages && !hasOtherMarks) return last;
    marks = compactionMarks;
    const rows = (hasOtherMarks ? undefined : projectEnd(next)) ?? projectAll(next);
    last = { ...rows, history: withoutLast(rows.entries, last.history) };
    messages = next;
    return last;
  };
}
