import { isCutMessage, useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';

/** A text for the clipboard, or the way to it. */
export type CopiedText = string | (() => Promise<string>);

/** The whole text of a message. Where its page has cut it, the rest is read first. */
export async function readMessageText(
  sessionId: string,
  message: TranscriptMessage,
): Promise<string> {
  const { id, content } = message;
  if (!isCutMessage(message)) return content;
  const whole = await useAppStore.getState().readWholeMessage(sessionId, id, () => false);
  return whole?.startsWith(content) ? whole : content;
}
