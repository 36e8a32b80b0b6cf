import type { QueueSummary } from '#shared/chat';
import { formatFileInsert, withFileNames } from '#shared/composer';
import type { ComposerFileReference, DraftText } from '../drafts/records.ts';
import { type SentPrompt, writtenPrompt } from '../drafts/sent-prompts.ts';
import { withoutRecordKey } from '../keyed.ts';
import type { AppState, QueuedPromptItem } from '../state.ts';

const PENDING = 'pending:';

type Queues = Pick<AppState, 'queuedPrompts'>;

/** Whether the main process has yet to take the prompt. */
export function isPendingQueuedPrompt({ id }: QueuedPromptItem): boolean {
  return id.startsWith(PENDING);
}

/** Whether the prompt was moved to the front. */
export function isPrioritizedQueuedPrompt({ priority }: QueuedPromptItem): boolean {
  return priority !== undefined;
}

export function pendingItem(
  sessionId: string,
  content: string,
  { id: messageId, ...draft }: SentPrompt,
): QueuedPromptItem {
  const id = PENDING + messageId;
  return { id, messageId, sessionId, content, draft, createdAt: Date.now() };
}

/** A session has a queue only while something waits in it. */
export function withQueue(
  { queuedPrompts }: Queues,
  sessionId: string,
  change: (items: QueuedPromptItem[]) => QueuedPromptItem[],
): Queues {
  const before = queuedPrompts[sessionId] ?? [];
  const items = change(before);
  if (items === before) return { queuedPrompts };
  return {
    queuedPrompts:
      items.length > 0
        ? { ...queuedPrompts, [sessionId]: items }
        : withoutRecordKey(queuedPrompts, sessionId),
  };
}

/** The draft for editing a prompt that this page did not write. */
export function draftOf({
  content,
  attachments = [],
}: Pick<QueueSummary, 'content' | 'attachments'>): DraftText {
  const fileReferences = attachments.map(
    ({ size: _size, ...attachment }): ComposerFileReference => {
      const insert = formatFileInsert(attachment.path).trim();
      const isNamed = attachment.kind === 'file' && content.includes(insert);
      return { ...attachment, ...(isNamed && { token: insert }) };
    },
  );
  return { text: content, fileReferences };
}

export function queuedItem(entry: QueueSummary): QueuedPromptItem {
  const { id, messageId = id, sessionId, content, priority, sessionMessageId, createdAt } = entry;
  return {
    id,
    messageId,
    sessionId,
    content,
    draft: writtenPrompt(messageId) ?? draftOf(entry),
    createdAt: Date.parse(createdAt) || Date.now(),
    ...(priority !== undefined && { priority }),
    ...(sessionMessageId && { sessionMessageId }),
  };
}

/** A prompt's words in a queue. */
export function queuedPromptWords({
  content,
  draft,
}: Pick<QueuedPromptItem, 'content' | 'draft'>): string {
  return withFileNames(content).trim() || draft.fileReferences.map(({ name }) => name).join(', ');
}

/** The queue with a prompt that starts next: behind the others that were moved to the front. */
export function prioritized(items: QueuedPromptItem[], id: string): QueuedPromptItem[] {
  const moved = items.find((item) => item.id === id);
  if (!moved) return items;
  const others = items.filter((item) => item !== moved);
  const first = others.filter(isPrioritizedQueuedPrompt);
  const priority = Math.max(-1, ...first.map((item) => item.priority ?? -1)) + 1;
  const rest = others.filter((item) => !first.includes(item));
  return [...first, { ...moved, priority }, ...rest];
}

/** The queue with a prompt in its neighbour's place; the same queue where it cannot go there. */
export function moved(
  items: QueuedPromptItem[],
  id: string,
  direction: 'up' | 'down',
): QueuedPromptItem[] {
  const from = items.findIndex((item) => item.id === id);
  const to = direction === 'up' ? from - 1 : from + 1;
  const [item, neighbour] = [items[from], items[to]];
  if (
    !item ||
    !neighbour ||
    isPrioritizedQueuedPrompt(neighbour) ||
    isPendingQueuedPrompt(neighbour)
  ) {
    return items;
  }
  return items.with(from, neighbour).with(to, item);
}
