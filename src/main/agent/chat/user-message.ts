import { randomUUID } from 'node:crypto';
import type { TranscriptMessage } from '#shared/chat';
import type { PreparedAttachment } from '../attachments/prepare.ts';

const UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;

/**
 * A message of the user as the transcript keeps it. It has the id under which the page shows it
 * already, unless one of the known messages has that.
 */
export function userMessage(
  content: string,
  shownAs: string | undefined,
  known: readonly TranscriptMessage[],
  attachments: readonly PreparedAttachment[],
): TranscriptMessage {
  const isFree = shownAs && UUID.test(shownAs) && known.every(({ id }) => id !== shownAs);
  return {
    id: isFree ? shownAs : randomUUID(),
    role: 'user',
    content,
    createdAt: new Date().toISOString(),
    status: 'complete',
    ...(attachments.length > 0 && { attachments: attachments.map(({ message }) => message) }),
  };
}
