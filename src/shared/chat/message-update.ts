/*
 * Brings a transcript message up to date from streamed updates, and folds two updates that still
 * wait into one. An update either replaces the message or, with `stream` set to "delta", adds to
 * its text and thinking, where a reset flag drops what stood before. Merging keeps the order of
 * arrival, since additions are joined in turn. Nothing here changes its arguments: each result is
 * a new object or one of those passed in.
 */
import type { AgentEventEnvelope, MessageUpdateEvent } from './events.ts';
import type { TranscriptMessage } from './records.ts';

/**
 * "Hel" and "lo" give "Hello", or just "lo" with a reset. Without a delta the seed stays, while a
 * reset alone empties it.
 */
const joined = (seed: string, reset: boolean | undefined, delta: string | undefined) =>
  reset ? (delta ?? '') : seed + (delta ?? '');

/** The message after a streaming update; `previous` counts only when it is the same message. */
export function applyMessageUpdate(
  previous: TranscriptMessage | undefined,
  event: MessageUpdateEvent,
): TranscriptMessage {
  const next = event.message;
  if (event.stream !== 'delta') return next;
  const seed = previous?.id === next.id ? previous : next;
  const message: TranscriptMessage = {
    ...seed,
    id: next.id,
    role: next.role,
    content: joined(seed.content ?? '', event.resetText, event.deltaText),
  };
  const thinking = joined(seed.thinking ?? '', event.resetThinking, event.deltaThinking);
  // The spread may have brought older thinking along, so an empty result has to remove the member.
  if (thinking) message.thinking = thinking;
  else delete message.thinking;
  if (next.createdAt) message.createdAt = next.createdAt;
  if (next.status) message.status = next.status;
  for (const key of ['modelId', 'providerId', 'parentToolCallId', 'agentName'] as const) {
    if (next[key]) message[key] = next[key];
  }
  // Unlike the members above, a value such as null or false also replaces the earlier one.
  if (next.hostedSearch !== undefined) message.hostedSearch = next.hostedSearch;
  return message;
}

/**
 * The mere presence of a delta key counts, even when its value is undefined or empty.
 */
function isDeltaMessageUpdate(event: MessageUpdateEvent): boolean {
  return (
    event.stream === 'delta' ||
    'deltaText' in event ||
    'deltaThinking' in event ||
    event.resetText === true ||
    event.resetThinking === true
  );
}

interface Delta {
  reset: boolean;
  text: string;
}

/** One addition that does what two did in turn. */
function joinDeltaStreams(earlier: Delta, later: Delta): Delta {
  // "ab" and then "c" become "abc" and keep the earlier reset; a later reset makes "ab"
  // irrelevant.
  return later.reset ? later : { reset: earlier.reset, text: earlier.text + later.text };
}

const textDelta = ({ resetText, deltaText }: MessageUpdateEvent): Delta => ({
  reset: resetText === true,
  text: deltaText ?? '',
});
const thinkingDelta = ({ resetThinking, deltaThinking }: MessageUpdateEvent): Delta => ({
  reset: resetThinking === true,
  text: deltaThinking ?? '',
});

/** One update in the place of two of the same message that nobody has looked at yet. */
export function mergeMessageUpdateEvents(
  earlier: MessageUpdateEvent,
  later: MessageUpdateEvent,
): MessageUpdateEvent {
  if (!isDeltaMessageUpdate(later)) return later;
  if (!isDeltaMessageUpdate(earlier)) {
    // The result has no `stream`, so applyMessageUpdate takes its message as a whole.
    return { type: 'message_update', message: applyMessageUpdate(earlier.message, later) };
  }
  const text = joinDeltaStreams(textDelta(earlier), textDelta(later));
  const thinking = joinDeltaStreams(thinkingDelta(earlier), thinkingDelta(later));
  return {
    type: 'message_update',
    message: later.message,
    ...((earlier.stream ?? later.stream) && { stream: 'delta' }),
    ...(text.text && { deltaText: text.text }),
    ...(thinking.text && { deltaThinking: thinking.text }),
    ...(text.reset && { resetText: true }),
    ...(thinking.reset && { resetThinking: true }),
  };
}

/**
 * One event in the place of two that wait. Updates of the same message become one; otherwise the
 * later event stays.
 */
export function mergeQueuedMessageUpdates(
  earlier: AgentEventEnvelope,
  later: AgentEventEnvelope,
): AgentEventEnvelope {
  const [first, second] = [earlier.event, later.event];
  return first.type === 'message_update' &&
    second.type === 'message_update' &&
    first.message.id === second.message.id
    ? { ...later, event: mergeMessageUpdateEvents(first, second) }
    : later;
}
