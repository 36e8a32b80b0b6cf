import type { TokenUsage } from './records.ts';

/** Stored transcripts hold what endpoints once reported, and not all of it is a count. */
const count = (value: number | undefined) =>
  typeof value === 'number' && value > 0 && Number.isFinite(value) ? value : 0;

/** The sum of two usages; a count that neither side knows stays unknown. */
export function addUsage(total: TokenUsage, next?: TokenUsage): TokenUsage;
export function addUsage(total?: TokenUsage, next?: TokenUsage): TokenUsage | undefined;
export function addUsage(total?: TokenUsage, next?: TokenUsage): TokenUsage | undefined {
  if (!total || !next) return next ?? total;
  const sum: TokenUsage = {
    inputTokens: count(total.inputTokens) + count(next.inputTokens),
    outputTokens: count(total.outputTokens) + count(next.outputTokens),
    totalTokens: count(total.totalTokens) + count(next.totalTokens),
  };
  for (const key of ['cacheReadTokens', 'cacheWriteTokens', 'reasoningTokens'] as const) {
    if (total[key] !== undefined || next[key] !== undefined) {
      sum[key] = count(total[key]) + count(next[key]);
    }
  }
  return sum;
}
