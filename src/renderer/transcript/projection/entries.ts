import { isSendFailure, isShownMessage, messageThinking } from '#renderer/store';
import {
  type CompactionMark,
  type HostedSearchRound,
  hasText,
  hostedSearchRounds,
  type TranscriptMessage,
} from '#shared/chat';
import { type DelegateGroup, delegateGroups, isSubagentCall } from './delegates.ts';

/** One row of the transcript. */
export type TranscriptEntry = MessageEntry | AssistantTurn | CompactionEntry;

export interface MessageEntry {
  kind: 'message';
  message: TranscriptMessage;
}

export interface CompactionEntry {
  kind: 'compaction';
  mark: CompactionMark;
}

/** The agent's steps and texts between two messages of the user. */
export interface AssistantTurn {
  kind: 'assistant-turn';
  /** The id of its first message; when it was first shown, earlier ones may not have been loaded. */
  id: string;
  parts: TurnPart[];
  /** The turn's first message with text. */
  anchorId?: string;
}

export type TurnPart = ActivityPart | MessageEntry;

/** Steps without a word between them. Calls of subagents stand in parts of their own. */
export interface ActivityPart {
  kind: 'activity';
  /** The key of its first step, with the same reserve as a turn's id. */
  id: string;
  items: ActivityItem[];
  /** When the text after them began. */
  endedAt?: string;
}

export type ActivityItem = ToolItem | ThinkingItem | HostedSearchItem;

export interface ToolItem {
  kind: 'tool';
  message: TranscriptMessage;
  /** The subagent's work, on a call that runs one. */
  delegate?: DelegateGroup;
}

export interface ThinkingItem {
  kind: 'thinking';
  message: TranscriptMessage;
}

export interface HostedSearchItem {
  kind: 'hostedSearch';
  message: TranscriptMessage;
  round: HostedSearchRound;
}

/** Tells a step from all others: a message may have several. */
export const itemKey = (item: ActivityItem): string =>
  [item.kind, item.message.id, item.kind === 'hostedSearch' ? item.round.id : ''].join('-');

const isSubagentItem = (item: ActivityItem | undefined) =>
  item?.kind === 'tool' && isSubagentCall(item.message);

function addItem({ parts }: AssistantTurn, item: ActivityItem): void {
  const last = parts.at(-1);
  const joins = last?.kind === 'activity' && isSubagentItem(last.items[0]) === isSubagentItem(item);
  if (joins) last.items.push(item);
  else parts.push({ kind: 'activity', id: itemKey(item), items: [item] });
}

function addReply(turn: AssistantTurn, message: TranscriptMessage): void {
  const hasThinking = messageThinking(message) !== '';
  if (hasThinking) addItem(turn, { kind: 'thinking', message });
  for (const round of hostedSearchRounds(message.hostedSearch)) {
    addItem(turn, { kind: 'hostedSearch', message, round });
  }
  const speaks = hasText(message.content);
  if (!speaks && hasThinking && !message.error) return;
  const before = turn.parts.at(-1);
  if (before?.kind === 'activity' && before.items.every((item) => item.message !== message)) {
    before.endedAt = message.createdAt;
  }
  turn.parts.push({ kind: 'message', message });
  if (speaks) turn.anchorId ??= message.id;
}

function marksByMessage(marks: readonly CompactionMark[]): Map<string, CompactionMark[]> {
  const grouped = new Map<string, CompactionMark[]>();
  for (const mark of marks) {
    if (!mark.throughMessageId) continue;
    const others = grouped.get(mark.throughMessageId);
    if (others) others.push(mark);
    else grouped.set(mark.throughMessageId, [mark]);
  }
  return grouped;
}

/** The rows that a transcript is drawn as, and the messages that they are made of. */
export function buildTranscriptEntries(
  messages: readonly TranscriptMessage[],
  compactionMarks: readonly CompactionMark[] = [],
): { entries: TranscriptEntry[]; visible: TranscriptMessage[] } {
  const delegates = delegateGroups(messages);
  const marks = marksByMessage(compactionMarks);
  const visible = messages.filter(
    (message) => !message.parentToolCallId && isShownMessage(message),
  );
  const entries: TranscriptEntry[] = [];
  let turn: AssistantTurn | undefined;

  const turnOf = (message: TranscriptMessage): AssistantTurn => {
    if (!turn) {
      turn = { kind: 'assistant-turn', id: message.id, parts: [] };
      entries.push(turn);
    }
    return turn;
  };

  for (const message of visible) {
    if (message.role === 'assistant') {
      // A send failure is a turn of its own: the answer before it belongs to an earlier prompt.
      if (isSendFailure(message)) turn = undefined;
      addReply(turnOf(message), message);
    } else if (message.role === 'tool') {
      const delegate = delegates.get(message.toolCallId ?? '');
      addItem(
        turnOf(message),
        delegate ? { kind: 'tool', message, delegate } : { kind: 'tool', message },
      );
    } else {
      turn = undefined;
      entries.push({ kind: 'message', message });
    }
    for (const mark of marks.get(message.id) ?? []) {
      turn = undefined;
      entries.push({ kind: 'compaction', mark });
    }
  }
  return { entries, visible };
}
