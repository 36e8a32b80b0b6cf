import { addUsage, type TokenUsage, type TranscriptMessage } from '#shared/chat';
import { positiveTokenCount } from '#shared/models';
import type { AssistantTurn, TranscriptEntry } from './entries.ts';

/** The messages that a turn says something with. */
export function turnMessages({ parts }: AssistantTurn): TranscriptMessage[] {
  return parts.flatMap((part) => (part.kind === 'message' ? [part.message] : []));
}

/** The messages of a whole transcript, with those of the user. */
export function entryMessages(entries: readonly TranscriptEntry[]): TranscriptMessage[] {
  return entries.flatMap((entry) => {
    if (entry.kind === 'assistant-turn') return turnMessages(entry);
    return entry.kind === 'message' ? [entry.message] : [];
  });
}

/** Joins the texts of several messages. */
export const joinTexts = (texts: readonly string[]): string =>
  texts
    .map((text) => text.trim())
    .filter(Boolean)
    .join('\n\n');

export function turnUsage(turn: AssistantTurn): TokenUsage | undefined {
  return turnMessages(turn).reduce<TokenUsage | undefined>(
    (total, { usage }) => addUsage(total, usage),
    undefined,
  );
}

/** The sum of what is known; nothing when no message knows. */
function sumOf(
  turn: AssistantTurn,
  read: (message: TranscriptMessage) => number | undefined,
): number | undefined {
  const known = turnMessages(turn)
    .map((message) => read(message) ?? 0)
    .filter((value) => Number.isFinite(value) && value > 0);
  return known.length > 0 ? known.reduce((total, value) => total + value) : undefined;
}

/** How long the model took to write, in milliseconds. */
export function turnResponseDuration(turn: AssistantTurn): number | undefined {
  return sumOf(turn, ({ responseDurationMs }) => responseDurationMs);
}

export function turnOutputTokens(turn: AssistantTurn): number | undefined {
  return sumOf(
    turn,
    ({ usage, responseOutputTokens }) =>
      positiveTokenCount(usage?.outputTokens) ?? responseOutputTokens,
  );
}
