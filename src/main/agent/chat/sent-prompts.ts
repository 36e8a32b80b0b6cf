import { askAgain } from '#main/core';
import type { PersistenceOutbox } from '#main/outbox';
import type { SentPromptRequest } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { REMOTE_SESSION_PREFIX } from '#shared/sessions';
import type { TurnAbort } from './abort.ts';
import { type ChatCommandOptions, sessionOf } from './command-options.ts';

export interface SentPromptOptions extends ChatCommandOptions {
  persistenceOutbox: Pick<PersistenceOutbox, 'flush' | 'held'>;
}

/**
 * Tells where a prompt is that was sent, and gives it back. Whoever sends one may be lost before the
 * answer, or hear of a failure although it has arrived.
 */
export function createSentPrompts(options: SentPromptOptions, turns: TurnAbort) {
  const { backends, coordination, persistenceOutbox, getAgentHostBridge } = options;
  const { arrivingPrompts } = coordination;

  const queued = ({ sessionId, messageId }: SentPromptRequest) =>
    getAgentHostBridge()
      .queue.list(sessionId)
      // What others have queued, or an earlier version, has no name but that of its turn.
      .find((entry) => (entry.messageId ?? entry.id) === messageId);

  async function isStored({ sessionId: id, messageId }: SentPromptRequest): Promise<boolean> {
    const request = { id, messageAround: messageId, messageLimit: 1 };
    const { session } = await askAgain(backends, async () =>
      backends.host().call('session.get', request),
    );
    return session?.messages.some((message) => message.id === messageId) === true;
  }

  /** Whoever holds the session: no other turn can begin there meanwhile. */
  async function takeOut(prompt: SentPromptRequest): Promise<boolean> {
    const entry = queued(prompt);
    if (entry) {
      await getAgentHostBridge().queue.remove(entry.id);
      return true;
    }
    // The last words of the turn decide whether anything has come of it.
    await persistenceOutbox.flush(backends.getHost);
    const { takenBack } = await askAgain(backends, async () =>
      backends.host().call('session.takeBackPrompt', prompt),
    );
    const { sessionId } = prompt;
    if (takenBack) {
      await backends
        .getSidecar()
        ?.call('agent.disposeSession', { sessionId })
        .catch(() => {});
    }
    return takenBack;
  }

  return {
    async findPrompt(request: SentPromptRequest): Promise<{ found: boolean }> {
      const { messageId } = request;
      const prompt = { sessionId: sessionOf(request), messageId };
      // The machine that could tell is not connected yet.
      if (prompt.sessionId.startsWith(REMOTE_SESSION_PREFIX)) {
        throw new CodedError('HOST_DISCONNECTED', 'The other machine does not answer');
      }
      await arrivingPrompts.settled(messageId);
      const isSaid = persistenceOutbox.held().some(({ message }) => message.id === messageId);
      // A prompt goes from the queue into the transcript, so that is the order to look.
      if (isSaid || queued(prompt)) return { found: true };
      // What the agent has read of a running turn's messages may be on its way there.
      await persistenceOutbox.flush(backends.getHost);
      return { found: await isStored(prompt) };
    },

    async takeBack(request: SentPromptRequest): Promise<{ takenBack: boolean }> {
      const { messageId } = request;
      const prompt = { sessionId: sessionOf(request), messageId };
      const { sessionId } = prompt;
      arrivingPrompts.stop(messageId);
      // The next prompt of the queue must not begin before this one is out of its way.
      const letGo = coordination.reserveSession(sessionId);
      try {
        // The turn is over in any case.
        await turns.abortSession({ sessionId }).catch(() => {});
        await arrivingPrompts.settled(messageId);
        const release = await coordination.acquireSessionOperation(sessionId);
        try {
          return { takenBack: await takeOut(prompt) };
        } finally {
          release();
        }
      } finally {
        letGo();
      }
    },
  };
}
