import type { SessionThinkingLevel, ThinkingLevel } from '#shared/chat';
import {
  bindingForCatalogModelId,
  bindingForCustomModel,
  effectiveContextWindow,
  type ModelBinding,
  type ModelInfo,
  pickThinkingLevel,
  sortThinkingLevels,
} from '#shared/models';

/** A model that a provider can offer: one that a list names, or that the user typed. */
export interface ModelRow {
  id: string;
  displayName: string;
  contextWindow?: number | undefined;
  maxTokens?: number | undefined;
  /** Facts about the model from the lists of models. */
  info?: ModelInfo;
  /** How it is set up, once it is chosen. */
  binding?: ModelBinding | undefined;
}

/** Ids are the same in any case. */
export const modelKey = (id: string) => id.trim().toLowerCase();

export type PublishedModels = ReadonlyMap<string, ModelInfo>;

/**
 * All models to choose from, each once: those that were found, then the chosen ones besides, with
 * what is published of them.
 */
export function modelRows(
  found: readonly ModelInfo[],
  chosen: readonly ModelBinding[],
  published: PublishedModels = new Map(),
): ModelRow[] {
  const rows = new Map<string, ModelRow>();
  const bindings = new Map(chosen.map((binding) => [modelKey(binding.id), binding]));
  for (const info of found) {
    const { modelId: id, displayName = id, contextWindow, maxTokens, limit } = info;
    const key = modelKey(id);
    if (rows.has(key)) continue;
    rows.set(key, {
      id,
      displayName,
      contextWindow: contextWindow ?? limit?.context,
      maxTokens: maxTokens ?? limit?.output,
      info,
      binding: bindings.get(key),
    });
  }
  for (const [key, binding] of bindings) {
    const { id } = binding;
    const info = published.get(key);
    const limits = countedLimits(binding, info);
    if (!rows.has(key)) {
      rows.set(key, { id, displayName: id, ...limits, ...(info && { info }), binding });
    }
  }
  return [...rows.values()];
}

/** The limits as requests keep to them: what is published counts until the user sets another. */
export function countedLimits(binding: ModelBinding, info: ModelInfo | undefined) {
  const { contextWindow, contextWindowSource, maxTokens, maxTokensSource } = binding;
  const { context, output } = info?.limit ?? {};
  return {
    contextWindow: effectiveContextWindow(context, contextWindow, contextWindowSource),
    maxTokens: effectiveContextWindow(output, maxTokens, maxTokensSource),
  };
}

export function bindingForRow({ id, info }: Pick<ModelRow, 'id' | 'info'>): ModelBinding {
  return info ? bindingForCatalogModelId(id, info) : bindingForCustomModel(id);
}

/** The chosen models with those rows added at the end. */
export function withRows(
  chosen: readonly ModelBinding[],
  rows: readonly ModelRow[],
): ModelBinding[] {
  return [...chosen, ...rows.filter(({ binding }) => !binding).map(bindingForRow)];
}

export function withoutRows(
  chosen: readonly ModelBinding[],
  rows: readonly Pick<ModelRow, 'id'>[],
): ModelBinding[] {
  const gone = new Set(rows.map(({ id }) => modelKey(id)));
  return chosen.filter(({ id }) => !gone.has(modelKey(id)));
}

/** The binding as it is stored: levels in their order, and a default that is one of them. */
export function settledBinding(binding: ModelBinding): ModelBinding {
  const thinkingLevels = binding.thinkingLevels && sortThinkingLevels(binding.thinkingLevels);
  return {
    ...binding,
    ...(thinkingLevels && { thinkingLevels }),
    defaultThinkingLevel: pickThinkingLevel(binding.defaultThinkingLevel, thinkingLevels),
  };
}

/** The binding with one level more or less, as the user wants it. */
export function withThinkingLevel(binding: ModelBinding, level: ThinkingLevel): ModelBinding {
  const { thinkingLevels = [] } = binding;
  const levels = thinkingLevels.includes(level)
    ? thinkingLevels.filter((other) => other !== level)
    : sortThinkingLevels([...thinkingLevels, level]);
  const defaultThinkingLevel: SessionThinkingLevel | null = pickThinkingLevel(
    binding.defaultThinkingLevel,
    levels,
  );
  return { ...binding, thinkingLevels: levels, thinkingLevelsSource: 'user', defaultThinkingLevel };
}

type Limit = 'contextWindow' | 'maxTokens';

/** A limit as the user sets it. Without one, what is known of the model counts again. */
export function withLimit(
  binding: ModelBinding,
  limit: Limit,
  count: number | undefined,
  info: ModelInfo | undefined,
): ModelBinding {
  const published = info?.limit?.[limit === 'contextWindow' ? 'context' : 'output'];
  const value =
    count ?? published ?? bindingForRow({ id: binding.id, ...(info && { info }) })[limit];
  return { ...binding, [limit]: value, [`${limit}Source`]: count ? 'user' : 'catalog' };
}
