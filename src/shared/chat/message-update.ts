import type { MessageUpdateEvent } from './events.ts';
import type { TranscriptMessage } from './records.ts';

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
    content: joined(seed.content, event.resetText, event.deltaText),
  };
  const thinking = joined(seed.thinking ?? '', event.resetThinking, event.deltaThinking);
  if (thinking) message.thinking = thinking;
  else delete message.thinking;
  if (next.createdAt) message.createdAt = next.createdAt;
  if (next.status) message.status = next.status;
  for (const key of ['modelId', 'providerId', 'parentToolCallId', 'agentName'] as const) {
    if (next[key] === undefined) delete message[key];
    else message[key] = next[key];
  }
  if (next.hostedSearch !== undefined) message.hostedSearch = next.hostedSearch;
  return message;
}
