import type { TranscriptMessage } from './records.ts';

/**
 * A text of this length counts as visible without a look: that would cost a copy of a text that
 * still grows.
 */
const SURELY_TEXT = 10_000;

/** Whether there is anything to read. */
export const hasText = (text: string | undefined) =>
  text !== undefined && (text.length > SURELY_TEXT || /\S/.test(text));

/** A reply without words and thoughts. It may still tell why. */
export const saysNothing = ({ content, thinking }: TranscriptMessage) =>
  !hasText(content) && !hasText(thinking);

/** Whether the agent has done or said something there. */
export const isAnswer = (message: TranscriptMessage) =>
  message.role === 'tool' || (message.role === 'assistant' && !saysNothing(message));

/** Whether a message shows anything yet. */
export function hasVisibleContent(message: TranscriptMessage): boolean {
  const { role, content, error } = message;
  if (role === 'tool' || hasText(content)) return true;
  return role === 'assistant' && (!saysNothing(message) || error !== undefined);
}
