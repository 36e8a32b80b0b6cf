import { outboxEntry, type PersistenceOutbox } from '#main/outbox';
import type { AgentSteerRequest, TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { isRpcTimeoutError } from '#shared/rpc';
import { appendPromptFallbackPaths, preparePromptAttachments } from '../attachments/prepare.ts';
import type { AssertCurrentAccount, ChatCommandOptions } from './command-options.ts';
import { userMessage } from './user-message.ts';

export interface SteeringOptions extends ChatCommandOptions {
  dataDir: string;
  persistenceOutbox: Pick<PersistenceOutbox, 'hold' | 'letGo'>;
}

/**
 * Puts a message of the user into the turn that runs. The agent tells when it has read it; until
 * then the message is held back, so that it outlives the agent.
 */
export function createSteering(options: SteeringOptions) {
  const { dataDir, coordination, persistenceOutbox } = options;
  const { host, sidecar } = options.backends;

  return async function steer(
    { sessionId, content, expectedTurnId, messageId, attachments = [] }: AgentSteerRequest,
    assertCurrentAccount: AssertCurrentAccount,
  ): Promise<{ accepted?: boolean }> {
    const saysSomething = typeof content === 'string' && (content.trim() || attachments.length > 0);
    if (!sessionId || !expectedTurnId || !saysSomething) {
      throw new CodedError('INVALID_ARGUMENT', 'Steering input and expectedTurnId required');
    }
    if (!coordination.isTurnDispatchable(sessionId, expectedTurnId)) {
      throw new CodedError('TURN_NOT_FOUND', 'The target turn has ended');
    }
    const turn = { sessionId, expectedTurnId };
    const { projectPath, supportsVision } = await sidecar().call('agent.steeringContext', turn);
    const places = { dataDir, sessionId, projectPath };
    const prepared = await preparePromptAttachments(places, attachments, supportsVision);
    const { session } = await host().call('session.get', { id: sessionId, messageLimit: 1 });
    const message: TranscriptMessage = {
      ...userMessage(content, messageId, session?.messages ?? [], prepared),
      steering: true,
    };
    assertCurrentAccount();
    const entry = outboxEntry(sessionId, message, expectedTurnId);
    try {
      await persistenceOutbox.hold(entry);
      return await sidecar().call('agent.steer', {
        ...turn,
        message,
        content: appendPromptFallbackPaths(content, prepared),
        attachments: prepared.flatMap(({ inlineImage }) => inlineImage ?? []),
      });
    } catch (error) {
      // An agent that is slow to answer may read it yet; if it is ended first, the message is kept.
      if (!isRpcTimeoutError(error)) await persistenceOutbox.letGo(entry.key);
      throw error;
    }
  };
}
