/*
 * Turns a prompt that refers to another session's message into the text and origin that the host
 * holds for it. The request is checked before the host is asked; the answer must then match in id,
 * target session and status.
 */
import type { AgentPromptRequest, CollaborationOrigin } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';

/** Members of a prompt that would change what another session has written. */
const EDITS = ['attachments', 'messageId', 'truncateBefore', 'truncateFromMessageId'] as const;

/** The text and origin of the message of another session that a prompt delivers, if it does. */
export async function resolveSessionMessageInput(
  host: Pick<HostClient, 'call'>,
  request: AgentPromptRequest,
): Promise<{ content: string; origin: CollaborationOrigin } | undefined> {
  // Only undefined marks an ordinary prompt; a blank id such as ' ' goes on and is refused below.
  if (request.sessionMessageId === undefined) return undefined;
  const refuse = (code: string, message: string) => new CodedError(code, message);

  const messageId = request.sessionMessageId.trim();
  if (!messageId) {
    throw refuse('INVALID_ARGUMENT', 'A session collaboration message ID is required');
  }
  // Presence counts, not content: even an empty `attachments` list is refused.
  if (EDITS.some((member) => request[member] !== undefined)) {
    const problem = 'Session collaboration messages cannot be edited or regenerated';
    throw refuse('INVALID_ARGUMENT', problem);
  }
  const { message } = await host.call('session.collaboration.message', { messageId });
  // Covers both an absent message and one with another id.
  if (message?.id !== messageId) {
    throw refuse('NOT_FOUND', 'Session collaboration message not found');
  }
  if (message.targetSessionId !== request.sessionId) {
    const problem = 'Session collaboration message belongs to another session';
    throw refuse('INVALID_ARGUMENT', problem);
  }
  if (message.status !== 'queued') {
    const problem = 'Session collaboration message has already been dispatched or settled';
    throw refuse('CONFLICT', problem);
  }
  const { content, sourceSessionId, sourceTitle, targetSessionId, kind, replyToMessageId } =
    message;
  // The text comes from the stored message; `request.content` is not read here.
  return {
    content,
    origin: {
      messageId,
      sourceSessionId,
      sourceTitle,
      targetSessionId,
      kind,
      ...(replyToMessageId && { replyToMessageId }),
    },
  };
}
