import { randomUUID } from 'node:crypto';
import type { TranscriptMessage } from '#shared/chat';
import type { PreparedAttachment } from '../attachments/prepare.ts';

const UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;

export const isSamePrompt = (one: TranscriptMessage, other: TranscriptMessage): boolean =>
  one.id === other.id && one.role === 'user' && one.content === other.content;

/**
 * A message of the user as the transcript keeps it. It has the id under which the page shows it
 * already, unless another of the known messages has that.
 */
export function userMessage(
  content: string,
  shownAs: string | undefined,
  known: readonly TranscriptMessage[],
  attachments: readonly PreparedAttachment[],
): TranscriptMessage {
  const isOther = ({ id, role, content: said }: TranscriptMessage) =>
    id === shownAs && (role !== 'user' || said !== content);
  const isFree = shownAs && UUID.test(shownAs) && !known.some(isOther);
  return {
    id: isFree ? shownAs : randomUUID(),
    role: 'user',
    content,
    createdAt: new Date().toISOString(),
    status: 'complete',
    ...(attachments.length > 0 && { attachments: attachments.map(({ message }) => message) }),
  };
}
