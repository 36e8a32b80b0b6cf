import type { TokenUsage } from './records.ts';

/** The sum of two usages; a count that neither side knows stays unknown. */
export function addUsage(total: TokenUsage, next?: TokenUsage): TokenUsage;
export function addUsage(total?: TokenUsage, next?: TokenUsage): TokenUsage | undefined;
export function addUsage(total?: TokenUsage, next?: TokenUsage): TokenUsage | undefined {
  if (!total || !next) return next ?? total;
  const sum: TokenUsage = {
    inputTokens: total.inputTokens + next.inputTokens,
    outputTokens: total.outputTokens + next.outputTokens,
    totalTokens: total.totalTokens + next.totalTokens,
  };
  for (const key of ['cacheReadTokens', 'cacheWriteTokens', 'reasoningTokens'] as const) {
    if (total[key] !== undefined || next[key] !== undefined) {
      sum[key] = (total[key] ?? 0) + (next[key] ?? 0);
    }
  }
  return sum;
}
