import { randomUUID } from 'node:crypto';
import type { TranscriptMessage } from '#shared/chat';
import { stableCode } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { MAX_HOST_STDIN_LINE_BYTES } from '#shared/rpc';

/** A third of what one request may hold, as a character can take three bytes. */
const PART_CHARACTERS = 16 * 1024 * 1024;

/**
 * Makes a request of host-core that holds the messages of a whole session. Where they are too many for
 * one request, the first of them are sent ahead.
 */
export async function withAllMessages<Answer>(
  host: HostClient,
  all: readonly TranscriptMessage[],
  request: (given: { messages: TranscriptMessage[]; delivery?: string }) => Promise<Answer>,
): Promise<Answer> {
  const leastBytes = all.reduce((sum, { content }) => sum + content.length, 0);
  // To find out by trying would keep this process from everything else for a second.
  if (leastBytes < MAX_HOST_STDIN_LINE_BYTES) {
    try {
      return await request({ messages: [...all] });
    } catch (error) {
      if (stableCode(error) !== 'LIMIT_EXCEEDED') throw error;
    }
  }
  const delivery = randomUUID();
  let messages: TranscriptMessage[] = [];
  let characters = 0;
  for (const message of all) {
    const { length } = JSON.stringify(message);
    if (messages.length > 0 && characters + length > PART_CHARACTERS) {
      await host.call('session.sendAhead', { delivery, messages });
      messages = [];
      characters = 0;
    }
    messages.push(message);
    characters += length;
  }
  // The last part may hold all of them: then one message alone is too long.
  return request({ messages, ...(messages.length < all.length && { delivery }) });
}
