import { saysNothing, type TranscriptMessage } from '#shared/chat';
import { type AppError, ErrorCodes } from '#shared/errors';
import { assistantErrorMessage } from '../rules/message-errors.ts';

const isFailedReply = (message: TranscriptMessage | undefined) =>
  message?.role === 'assistant' && (message.status === 'error' || message.isError === true);

const isBlankReply = (message: TranscriptMessage) =>
  message.role === 'assistant' && saysNothing(message) && !message.error;

/** Marks the last message as stopped, as it is when it is read from the store. */
function withStop(messages: TranscriptMessage[]): TranscriptMessage[] {
  const at = messages.findLastIndex(({ parentToolCallId }) => !parentToolCallId);
  const last = messages[at];
  if (!last || last.status === 'aborted' || last.turnEnd) return messages;
  return messages.with(at, { ...last, turnEnd: { status: 'aborted' } });
}

/**
 * The transcript of a turn that has failed or was stopped: nothing in it goes on, and unless it was
 * stopped, its last reply says why.
 */
export function endTranscript(messages: TranscriptMessage[], error: AppError): TranscriptMessage[] {
  const isAborted = error.code === ErrorCodes.TURN_ABORTED;
  const status = isAborted ? 'aborted' : 'error';
  const ended = messages.flatMap((message): TranscriptMessage[] => {
    if (message.toolStatus === 'running') {
      return [{ ...message, toolStatus: 'error', status: 'error', isError: true }];
    }
    if (message.role !== 'assistant') return [message];
    const isCut = message.status === 'streaming';
    if ((isCut || message.status === 'aborted') && isBlankReply(message)) return [];
    return [isCut ? { ...message, status } : message];
  });
  if (isAborted) return withStop(ended);
  if (!isFailedReply(messages.at(-1))) return [...ended, assistantErrorMessage(error)];
  const isSame =
    ended.length === messages.length && ended.every((message, at) => message === messages[at]);
  return isSame ? messages : ended;
}
