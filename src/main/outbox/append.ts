import { messageOf, stableCode } from '#shared/errors';
import type { AppendMessageRequest, HostClient } from '#shared/host';

/** Why host-core will never take a message. */
export type Refusal = 'duplicate' | 'poisoned' | 'orphaned';

/** Host-core speaks with the words of its database, or with a code. */
const REFUSALS: [words: RegExp, kind: Refusal][] = [
  [/UNIQUE constraint failed: messages\.id/i, 'duplicate'],
  [/(?<![a-z_])(?:PERMISSION_DENIED|LIMIT_EXCEEDED|INVALID_PARAMS):/i, 'poisoned'],
  [/FOREIGN KEY constraint failed|(?<![a-z_])SESSION_NOT_FOUND:/i, 'orphaned'],
];

/**
 * Stores a message, in the place of one with the same id. Answers why host-core refuses it for
 * good; fails when a later attempt may succeed.
 */
export async function append(
  host: HostClient,
  message: AppendMessageRequest,
): Promise<{ kind: Refusal; text: string } | undefined> {
  try {
    await host.call('session.appendMessage', message);
    return undefined;
  } catch (error) {
    const text = messageOf(error);
    const kind = REFUSALS.find(([words]) => words.test(`${stableCode(error)}: ${text}`))?.[1];
    if (!kind) throw error;
    // The stored message is older: the reply has gone on since, or an answer got lost.
    if (kind === 'duplicate' && !message.replace) {
      return append(host, { ...message, replace: true });
    }
    return { kind, text };
  }
}
