import { record } from '#shared/values';
import type { Sessions } from './sessions.ts';
import type { Transcript } from './transcript.ts';

/** The changes of files that tool rows of a transcript show. */
export interface FileChanges {
  /** Whether a row of the session, or of the one that it was forked from, shows this change. */
  showsChange(sessionId: string, messageId: string, snapshotId: string): boolean;
  /** Makes the row show its change as rolled back. */
  markRolledBack(sessionId: string, messageId: string): void;
}

export function createFileChanges(sessions: Sessions, transcript: Transcript): FileChanges {
  function find(sessionId: string, messageId: string) {
    const session = sessions.find(sessionId);
    const message = session && transcript.message(session.number, messageId);
    const result = record(message?.toolResult);
    const details = record(result?.details);
    const review = record(details?.review);
    return message && review && { session, message, result, details, review };
  }

  return {
    showsChange: (sessionId, messageId, snapshotId) =>
      find(sessionId, messageId)?.review.snapshotId === snapshotId,
    markRolledBack(sessionId, messageId) {
      const found = find(sessionId, messageId);
      if (!found) return;
      const { session, message, result, details, review } = found;
      const changed = { ...details, review: { ...review, state: 'rolledBack' } };
      transcript.update(session.number, {
        ...message,
        toolResult: { ...result, details: changed },
      });
    },
  };
}
