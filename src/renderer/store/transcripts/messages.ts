import { hasText, type TranscriptMessage } from '#shared/chat';

/** The model's thoughts before its answer; empty when there is nothing to read. */
export function messageThinking({ thinking = '' }: TranscriptMessage): string {
  return hasText(thinking) ? thinking : '';
}

/** Whether the transcript has anything to draw for a message. */
export function isShownMessage(message: TranscriptMessage): boolean {
  if (message.role !== 'assistant' || hasText(message.content)) return true;
  return Boolean(messageThinking(message) || message.hostedSearch || message.error);
}

/** Whether a message asks the agent for anything. */
export const isPrompt = ({ role, content, attachments }: TranscriptMessage) =>
  role === 'user' && (hasText(content) || Boolean(attachments?.length));
