import type { TranscriptMessage } from '#shared/chat';
import { type AppError, messageOf } from '#shared/errors';
import { record } from '#shared/values';

/** A failed request as the transcript shows it. */
export function messageErrorFromUnknown(error: unknown): AppError {
  const fields = record(error);
  const { code, message, retriable } = fields ?? {};
  return {
    code: typeof code === 'string' && code ? code : 'INTERNAL',
    message: typeof message === 'string' ? message : messageOf(error),
    retriable: retriable === true,
  };
}

/** A reply that consists of the reason why there is none. */
export function assistantErrorMessage(error: AppError): TranscriptMessage {
  return {
    id: crypto.randomUUID(),
    role: 'assistant',
    content: '',
    createdAt: new Date().toISOString(),
    status: 'error',
    isError: true,
    error,
  };
}

const UNSENT = 'unsent:';

/** The reply for a prompt that never reached the agent, and went back into the composer. */
export function sendFailureMessage(error: AppError): TranscriptMessage {
  const message = assistantErrorMessage(error);
  return { ...message, id: UNSENT + message.id };
}

/** Whether there is nothing to ask again: what stands before it was answered. */
export function isSendFailure({ id }: Pick<TranscriptMessage, 'id'>): boolean {
  return id.startsWith(UNSENT);
}
