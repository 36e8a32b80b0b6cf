import { hasText, type TranscriptMessage } from '#shared/chat';
import type { ActivityItem, AssistantTurn, TurnPart } from '../projection/entries.ts';
import { isThinkingPlaceholder, type ThinkingDisplayMode } from '../tools/index.ts';

export interface SplitTurn {
  /** The steps that led to the answer. */
  process: TurnPart[];
  /** The answer, and whatever has failed: these stay in view. */
  responses: TurnPart[];
}

export function splitTurnParts(parts: TurnPart[]): SplitTurn {
  const hasFailed = (part: TurnPart) => part.kind === 'message' && part.message.error !== undefined;
  // An answer that a failure has cut short is followed by a message that tells of it.
  const answer = parts.findLastIndex((part) => !hasFailed(part));
  const isResponse = (part: TurnPart, index: number) =>
    hasFailed(part) ||
    (index === answer && part.kind === 'message' && hasText(part.message.content));
  return {
    process: parts.filter((part, index) => !isResponse(part, index)),
    responses: parts.filter(isResponse),
  };
}

export const activityItems = (parts: readonly TurnPart[]): ActivityItem[] =>
  parts.flatMap((part) => (part.kind === 'activity' ? part.items : []));

/** The number of steps to show; reasoning counts if the user wants to see it. */
export function countProcessItems(
  parts: readonly TurnPart[],
  mode: ThinkingDisplayMode,
  isActive: boolean,
): number {
  const counts = (item: ActivityItem) =>
    item.kind !== 'thinking' ||
    mode === 'detailed' ||
    isThinkingPlaceholder(item.message, isActive);
  const texts = parts.filter((part) => part.kind === 'message' && hasText(part.message.content));
  return texts.length + activityItems(parts).filter(counts).length;
}

/** Whether a message stands in these parts, be it one of a subagent. */
export const turnContainsMessage = (parts: readonly TurnPart[], messageId: string): boolean =>
  parts.some((part) =>
    part.kind === 'message'
      ? part.message.id === messageId
      : part.items.some(
          (item) =>
            item.message.id === messageId ||
            (item.kind === 'tool' &&
              item.delegate?.items.some(({ message }) => message.id === messageId)),
        ),
  );

/** Whether the model thinks right now, and has not begun to answer. */
export function isTurnThinking({ parts }: AssistantTurn): boolean {
  const last = parts.at(-1);
  const item = last?.kind === 'activity' ? last.items.at(-1) : undefined;
  return item?.kind === 'thinking' && isThinkingPlaceholder(item.message, true);
}

/** Whether what a turn says is whole: then it can be copied, asked for again and branched from. */
export const isComplete = (messages: readonly TranscriptMessage[]) =>
  messages.some(({ content }) => hasText(content)) && !messages.some(({ error }) => error);

/** The message that says how the answer was made. */
export const metaMessage = (messages: readonly TranscriptMessage[]) =>
  messages.findLast(
    ({ modelId, usage, responseDurationMs, responseOutputTokens }) =>
      modelId ?? usage ?? responseDurationMs ?? responseOutputTokens,
  );
