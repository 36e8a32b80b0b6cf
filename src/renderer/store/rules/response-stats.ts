/*
 * Fills in how long a reply took and how many tokens it made, keeping figures it already has and
 * leaving out what cannot be told.
 */
import type { TranscriptMessage } from '#shared/chat';
import { positiveTokenCount } from '#shared/models';

const CHARACTERS_PER_TOKEN = 4;

function estimatedTokens({ thinking = '', content }: TranscriptMessage): number | undefined {
  const text = (thinking + content).trim();
  // Spreading counts code points, so a surrogate pair is one character: 6 of them give ceil(6 / 4)
  // = 2.
  return text ? Math.ceil([...text].length / CHARACTERS_PER_TOKEN) : undefined;
}

/** A reply that was cut short, with the time it took and the tokens it made: counted or guessed. */
export function withResponseStats(message: TranscriptMessage, now = Date.now()): TranscriptMessage {
  const begun = Date.parse(message.createdAt);
  const duration =
    message.responseDurationMs ?? (Number.isNaN(begun) ? undefined : Math.max(1, now - begun));
  const isCounted = positiveTokenCount(message.usage?.outputTokens) !== undefined;
  // A positive count in usage rules out a guess, and blank text gives none.
  const tokens = message.responseOutputTokens ?? (isCounted ? undefined : estimatedTokens(message));
  return {
    ...message,
    ...(duration !== undefined && { responseDurationMs: duration }),
    ...(tokens !== undefined && { responseOutputTokens: tokens }),
  };
}
