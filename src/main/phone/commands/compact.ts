/*
 * Compacts the phone's conversation once it is at rest, and announces the change only after the
 * application has accepted it.
 */
import { ErrorCodes, stableCode } from '#shared/errors';
import {
  assertAtRest,
  type CommandBackend,
  guarded,
  type PhoneContext,
  readPhoneSession,
} from './session.ts';

/** Puts a summary in the place of the conversation, which costs. "empty" when there is none. */
export type CompactSession = (
  context: PhoneContext & { sessionId: string },
) => Promise<'empty' | 'compacted'>;

export const createPhoneCompact =
  ({ invoke, changed }: CommandBackend): CompactSession =>
  async (context) => {
    const { sessionId } = context;
    const { messageCount } = await readPhoneSession(invoke, context);
    await assertAtRest(invoke, context);
    // Comes after the check for rest, so a busy conversation fails even when it has no messages.
    if (!messageCount) return 'empty';
    try {
      const { accepted } = await guarded(context, invoke('agentCompact', { sessionId }));
      if (accepted !== true) throw new Error('Compaction not confirmed');
    } catch (error) {
      // Too short a conversation is an ordinary outcome for the caller; other errors pass through.
      if (stableCode(error) === ErrorCodes.NOTHING_TO_COMPACT) return 'empty';
      throw error;
    }
    changed();
    return 'compacted';
  };
