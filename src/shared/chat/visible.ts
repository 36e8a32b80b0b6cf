import type { TranscriptMessage } from './records.ts';

/** Whether there is anything to read. Long texts are looked at only up to their first letter. */
export const hasText = (text: string | undefined) => text !== undefined && /\S/.test(text);

/** A reply without words and thoughts. It may still tell why. */
export const saysNothing = ({ content, thinking }: TranscriptMessage) =>
  !hasText(content) && !hasText(thinking);

/** Whether a message shows anything yet. */
export function hasVisibleContent(message: TranscriptMessage): boolean {
  const { role, content, error } = message;
  if (role === 'tool' || hasText(content)) return true;
  return role === 'assistant' && (!saysNothing(message) || error !== undefined);
}
