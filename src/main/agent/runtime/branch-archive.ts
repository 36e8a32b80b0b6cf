import { setImmediate as eventsAreIn } from 'node:timers/promises';
import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import type { PersistenceOutbox } from '#main/outbox';
import type { AgentEventEnvelope } from '#shared/chat';
import { messageOf } from '#shared/errors';

export interface BranchArchiveOptions {
  backends: Backends;
  persistenceOutbox: Pick<PersistenceOutbox, 'flush' | 'size'>;
  logger: Pick<Logger, 'app'>;
  emitAgentEvent(envelope: AgentEventEnvelope): void;
}

const MAX_FLUSHES = 3;

/**
 * Files the answer to a regenerated prompt beside its earlier ones, once host-core has all of it.
 * Never fails; what is not filed now is filed after a later turn.
 */
export function createBranchArchive(options: BranchArchiveOptions) {
  const { backends, persistenceOutbox, logger, emitAgentEvent } = options;

  return async function archiveBranch(sessionId: string): Promise<void> {
    const warn = (message: string, data: unknown) =>
      logger.app('persistence', 'warn', message, { sessionId, data });
    if (!backends.getHost()) return;
    await eventsAreIn();
    try {
      for (let flushes = 0; flushes < MAX_FLUSHES && persistenceOutbox.size() > 0; flushes += 1) {
        await persistenceOutbox.flush(backends.getHost);
      }
      const pending = persistenceOutbox.size();
      if (pending > 0) return warn('skipped regenerate branch archive', { pending });
      const answer = await backends.getHost()?.call('session.saveActiveRevision', { sessionId });
      const message = answer?.saved?.root;
      if (!message) return;
      // The readers then show the prompt with its revisions.
      emitAgentEvent({ sessionId, ts: Date.now(), event: { type: 'message_end', message } });
    } catch (error) {
      warn('save active regenerate branch failed', messageOf(error));
    }
  };
}
