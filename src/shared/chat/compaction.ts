/*
 * Turns a stored compaction into its mark, filling in what the record lacks.
 */
import type { CompactionMark, CompactionRecord } from './records.ts';

/** The mark that the transcript shows for a stored compaction, without its summary text. */
export function compactionMarkFromRecord(record: CompactionRecord): CompactionMark {
  const { generation, strategy, fallback, contextTokens, freedTokens } = record.details ?? {};
  // A generation of 2.7 becomes 2; 0, NaN or none becomes 1. Tokens are estimated at four
  // characters each, so a summary of 10 characters counts as 3.
  const mark: CompactionMark = {
    id: record.id,
    throughMessageId: record.throughMessageId,
    generation: Number.isFinite(generation) ? Math.max(1, Math.floor(generation ?? 1)) : 1,
    summaryTokens: Math.ceil((record.summary ?? '').length / 4),
    summarized: strategy !== 'fresh_window',
    ...(record.createdAt && { createdAt: record.createdAt }),
    ...(contextTokens !== undefined && { contextTokens }),
    ...(freedTokens !== undefined && { freedTokens }),
  };
  // Other fallback values are left out of the mark.
  if (fallback === 'retained_tail') mark.fallback = fallback;
  return mark;
}
