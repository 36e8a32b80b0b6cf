import type { CompactionMark, TokenUsage, TranscriptMessage } from '#shared/chat';
import {
  CATALOG_DEFAULT_CONTEXT_WINDOW,
  effectiveContextWindow,
  findProviderModel,
  type ModelInfo,
  modelIdsEqual,
  type ProviderRow,
  positiveTokenCount,
} from '#shared/models';

/** How full a model's context is. Ratios run from 0 to 1; the two percentages add up to 100. */
export interface ContextUsage {
  usedTokens: number;
  remainingTokens: number;
  usedRatio: number;
  remainingRatio: number;
  usedPercent: number;
  remainingPercent: number;
}

export type ContextUsageSide = 'used' | 'remaining';

type Providers = readonly (ProviderRow & { contextWindow?: number })[];
/** The lists that providers answered, by the provider's id. */
export type ProviderModels = Readonly<Record<string, readonly ModelInfo[] | undefined>>;

const count = (value: unknown) => positiveTokenCount(value) ?? 0;

/** Adds up everything that the model had in view when it answered. */
export function usageTokenTotal(usage: Partial<TokenUsage>): number {
  const { inputTokens, outputTokens, reasoningTokens, cacheReadTokens, cacheWriteTokens } = usage;
  const parts = [inputTokens, outputTokens, reasoningTokens, cacheReadTokens, cacheWriteTokens];
  return parts.map(count).reduce((sum, part) => sum + part) || count(usage.totalTokens);
}

/**
 * Usage of the context since it was compacted, until a reply tells it exactly; otherwise that of
 * the last reply.
 */
export function usageSince(
  { usage = {}, createdAt }: Pick<TranscriptMessage, 'createdAt'> & { usage?: Partial<TokenUsage> },
  compaction: CompactionMark | undefined,
): Partial<TokenUsage> {
  const { contextTokens, freedTokens = 0 } = compaction ?? {};
  const isNewer = Date.parse(compaction?.createdAt ?? '') > Date.parse(createdAt);
  if (!isNewer || contextTokens === undefined) return usage;
  // Tools and instructions stay, and only the reply's count knows how much they take.
  return { totalTokens: Math.max(contextTokens, usageTokenTotal(usage) - freedTokens) };
}

/** The tokens that a model can have in view, from the best source that knows. */
export function resolveContextWindow(
  providerId: string | undefined,
  modelId: string | undefined,
  providerModels: ProviderModels,
  providers: Providers,
): number {
  const provider = providers.find(({ id }) => id === providerId);
  // After a new sign-in, the provider of older sessions is gone, and another one has their model.
  const lists = provider ? [providerModels[provider.id]] : Object.values(providerModels);
  const listed = lists
    .flatMap((models) => models ?? [])
    .find((model) => modelIdsEqual(model.modelId, modelId));
  const configured = findProviderModel(provider, modelId);
  const known = effectiveContextWindow(
    listed?.contextWindow,
    configured?.contextWindow,
    configured?.contextWindowSource,
  );
  // A provider's general window holds only where no single model was set up.
  const isGeneral = !modelId || !provider?.models.length;
  return (
    known ??
    (isGeneral ? positiveTokenCount(provider?.contextWindow) : undefined) ??
    CATALOG_DEFAULT_CONTEXT_WINDOW
  );
}

export function contextUsage(usage: Partial<TokenUsage>, contextWindow?: number): ContextUsage {
  const window = positiveTokenCount(contextWindow) ?? CATALOG_DEFAULT_CONTEXT_WINDOW;
  const usedTokens = usageTokenTotal(usage);
  const usedRatio = Math.min(1, usedTokens / window);
  const usedPercent = Math.round(usedRatio * 100);
  return {
    usedTokens,
    remainingTokens: Math.max(0, window - usedTokens),
    usedRatio,
    remainingRatio: 1 - usedRatio,
    usedPercent,
    remainingPercent: 100 - usedPercent,
  };
}

/** Which side the user wants to see. */
export function normalizeContextUsageDisplay(setting: unknown): ContextUsageSide {
  return setting === 'used' ? 'used' : 'remaining';
}

export function contextUsageDisplay(usage: ContextUsage, display: ContextUsageSide) {
  return display === 'used'
    ? {
        display,
        percent: usage.usedPercent,
        tokens: usage.usedTokens,
        ratio: usage.usedRatio,
      }
    : {
        display,
        percent: usage.remainingPercent,
        tokens: usage.remainingTokens,
        ratio: usage.remainingRatio,
      };
}

/** The second's share of both in percent; nothing for what cannot be compared. */
export function percentOfTotal(
  first: number | undefined,
  second: number | undefined,
): number | undefined {
  const [left = Number.NaN, right = Number.NaN] = [first, second];
  const total = left + right;
  if (!Number.isFinite(total) || left < 0 || right < 0 || total === 0) return undefined;
  return Math.round((right / total) * 100);
}
