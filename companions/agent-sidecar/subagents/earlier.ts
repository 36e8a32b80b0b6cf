import type { TranscriptMessage } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import { record, stringOf } from '#shared/values';
import type { HostCall } from '../protocol/host.ts';
import { type Delegation, reportOf } from './subagent.ts';

interface Place {
  host: HostCall;
  sessionId: string;
  signal: AbortSignal;
}

/** What the transcript has of a delegation: the call that ran it, and then all that it did. */
export async function delegationRows(
  id: string,
  { host, sessionId, signal }: Place,
): Promise<TranscriptMessage[]> {
  const { messages } = await host('session.context', { sessionId, delegationId: id }, signal);
  if (messages.length > 0) return messages;
  throw new CodedError(ErrorCodes.NOT_FOUND, `There is no delegation "${id}".`);
}

/** A delegation that this program knows nothing of, since another one ran it, which has ended. */
export async function earlierDelegation(id: string, place: Place): Promise<Delegation> {
  const rows = await delegationRows(id, place);
  const replies = rows.filter(
    ({ role, parentToolCallId }) => role === 'assistant' && parentToolCallId,
  );
  const last = rows.at(-1);
  // A subagent is done when it has said something and called nothing.
  const isDone = last?.role === 'assistant' && last.status === 'complete' && last.content.trim();
  const status = isDone ? 'completed' : 'aborted';
  const said = replies.findLast(({ content }) => content.trim())?.content.trim();
  return {
    id,
    running: false,
    record: {
      delegationId: id,
      agent: stringOf(record(rows[0]?.toolArgs)?.agent),
      status,
      startedAt: Date.parse(rows[0]?.createdAt ?? ''),
      completedAt: Date.parse(last?.createdAt ?? ''),
      modelId: replies[0]?.modelId ?? '',
      thinkingLevel: 'omit',
      turns: replies.length,
    },
    report: reportOf(said, status),
    reported: true,
    finished: Promise.resolve(),
    stop: () => undefined,
  };
}
