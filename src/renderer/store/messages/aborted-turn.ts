import { saysNothing, type TranscriptMessage } from '#shared/chat';
import type { DraftText } from '../drafts/records.ts';
import { withResponseStats } from '../rules/response-stats.ts';
import type { SubmittedPrompt } from '../session-runtime.ts';

type Submitted = Pick<SubmittedPrompt, 'messageCountBeforeSend' | 'draft'>;

export type AbortedTurn =
  /** The agent has done something: what there is of the turn stays. */
  | { kind: 'settle' }
  /**
   * The turn has brought nothing: the user gets the prompt back, and the transcript ends before it.
   */
  | { kind: 'restore'; kept: TranscriptMessage[]; draft: DraftText };

/** The position of the latest turn's prompt; -1 when it is not there. */
export function promptPosition(
  messages: readonly TranscriptMessage[],
  submitted: Submitted | undefined,
): number {
  const from = submitted?.messageCountBeforeSend ?? 0;
  return messages.findLastIndex(({ role }, index) => index >= from && role === 'user');
}

const isAnswer = (message: TranscriptMessage) =>
  message.role === 'tool' || (message.role === 'assistant' && !saysNothing(message));

/**
 * Decides what becomes of a turn that was stopped. `submitted` is the prompt as the composer sent
 * it, if it did.
 */
export function classifyAbortedTurn(
  messages: TranscriptMessage[],
  submitted?: Submitted,
): AbortedTurn {
  const position = promptPosition(messages, submitted);
  const prompt = messages[position];
  if (!prompt) {
    return submitted
      ? { kind: 'restore', kept: messages, draft: submitted.draft }
      : { kind: 'settle' };
  }
  // The earlier answers to a prompt that was asked again are found through it alone.
  const holdsEarlier = prompt.revisionRootId !== undefined;
  if (prompt.steering || holdsEarlier || messages.slice(position + 1).some(isAnswer)) {
    return { kind: 'settle' };
  }
  const draft = submitted?.draft ?? { text: prompt.content, fileReferences: [] };
  return { kind: 'restore', kept: messages.slice(0, position), draft };
}

/** The rows of a turn that was stopped at `stoppedAt`: nothing goes on in them. */
export function withTurnStopped(
  messages: TranscriptMessage[],
  stoppedAt: number,
): TranscriptMessage[] {
  return messages.map((message) => {
    if (message.role === 'assistant' && message.status === 'streaming') {
      return { ...withResponseStats(message, stoppedAt), status: 'aborted' };
    }
    if (message.toolStatus !== 'running') return message;
    const toolCompletedAt = message.toolCompletedAt ?? new Date().toISOString();
    return { ...message, toolStatus: 'error', status: 'aborted', toolCompletedAt };
  });
}
