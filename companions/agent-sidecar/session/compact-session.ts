import { type CompactionRecord, compactionMarkFromRecord } from '#shared/chat';
import { CodedError, type ErrorCode, ErrorCodes, messageOf } from '#shared/errors';
import type { AgentEvents } from '../agent/events.ts';
import { compact, type SummaryServices } from '../context/compaction.ts';
import type { Conversation } from '../context/conversation.ts';
import type { ModelTarget } from '../model/client.ts';
import type { HostCall } from '../protocol/host.ts';

export interface SessionCompaction {
  /** "threshold" comes before a request that might not fit, "overflow" after one that did not. */
  reason: 'manual' | 'threshold' | 'overflow';
  conversation: Conversation;
  target: ModelTarget;
  events: AgentEvents;
  signal: AbortSignal;
}

/**
 * Compacts the context of a session where the transcript can see it, and has it stored. False when
 * there was nothing to compact.
 */
export async function compactSession(
  { reason, conversation, target, events, signal }: SessionCompaction,
  { host, ...services }: SummaryServices & { host: HostCall },
): Promise<boolean> {
  const { sessionId } = events.origin;
  const fail = (message: string, code: ErrorCode = ErrorCodes.CONTEXT_COMPACTION_FAILED) => {
    events.emit({ type: 'compaction_end', reason, ok: false, error: { message } });
    return new CodedError(code, message);
  };

  events.emit({ type: 'compaction_start', reason });
  let record: CompactionRecord | undefined;
  try {
    const options = { target, signal, fallback: reason !== 'manual' };
    record = await compact(conversation, options, services);
    if (record) await host('session.appendCompaction', { sessionId, compaction: record }, signal);
  } catch (error) {
    const failure = fail(signal.aborted ? 'Stopped' : messageOf(error));
    if (reason === 'manual' || signal.aborted) throw failure;
    // A shorter context serves the turn also when its record could not be stored.
    return record !== undefined;
  }
  if (!record) {
    if (reason === 'manual') {
      throw fail('There is nothing to compact yet', ErrorCodes.NOTHING_TO_COMPACT);
    }
    events.emit({ type: 'compaction_end', reason, ok: false });
    return false;
  }
  const mark = { ...compactionMarkFromRecord(record), summary: record.summary };
  const fallback = mark.fallback !== undefined;
  events.emit({
    type: 'compaction_end',
    reason,
    ok: true,
    mark,
    ...(fallback ? { fallback } : {}),
  });
  return true;
}
