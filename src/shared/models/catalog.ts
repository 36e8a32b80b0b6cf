import { THINKING_LEVELS, type ThinkingLevel } from '#shared/chat';
import type { ModelBinding } from './records.ts';
import { sortThinkingLevels } from './thinking.ts';

/** A model as a provider or the public catalogue lists it. All but the id may be missing. */
export interface ModelInfo {
  modelId: string;
  displayName?: string;
  capabilities?: string[];
  family?: string;
  contextWindow?: number;
  maxTokens?: number;
  /** As the public catalogue has them, whatever a service or the user says. */
  limit?: { context?: number; output?: number };
  modalities?: { input?: string[]; output?: string[] };
  reasoning?: boolean;
  supportedThinkingLevels?: ThinkingLevel[];
  /** Level to the value that stands for it in requests; null for a level that the model lacks. */
  thinkingLevelMap?: Record<string, unknown>;
  toolCall?: boolean;
  attachment?: boolean;
  experimental?: boolean;
  /** "deprecated", "beta" or "alpha", say. */
  status?: string;
  cost?: { input?: number; output?: number };
  releaseDate?: string;
  lastUpdated?: string;
  /** Set on records of the public catalogue. */
  catalogSource?: string;
  /** "user" for a model that only the user's settings know. */
  source?: string;
}

/** Limits that are assumed until a model's own are known. */
export const CATALOG_DEFAULT_CONTEXT_WINDOW = 128_000;
export const CATALOG_DEFAULT_MAX_TOKENS = 8192;

export type ModelCapability = 'reasoning' | 'vision' | 'tools' | 'attachments' | 'pdf';

export function modelHasCapability(
  model: Omit<ModelInfo, 'modelId'>,
  capability: ModelCapability,
): boolean {
  const named = model.capabilities?.includes(capability) ?? false;
  const takes = (kind: string) => model.modalities?.input?.includes(kind) ?? false;
  switch (capability) {
    case 'reasoning':
      return model.reasoning === true || Boolean(model.supportedThinkingLevels?.length);
    case 'vision':
      return named || takes('image');
    case 'tools':
      return named || model.toolCall === true;
    case 'attachments':
      return named || model.attachment === true;
    case 'pdf':
      return named || takes('pdf');
    default:
      return false;
  }
}

export function catalogThinkingLevels(model: Partial<ModelInfo> | undefined): ThinkingLevel[] {
  if (!model || model.reasoning === false) return [];
  const mapped = Object.entries(model.thinkingLevelMap ?? {})
    .filter(([, value]) => value !== null && value !== undefined)
    .map(([level]) => level);
  const listed: string[] = model.supportedThinkingLevels?.length
    ? model.supportedThinkingLevels
    : mapped;
  if (listed.length > 0) return THINKING_LEVELS.filter((level) => listed.includes(level));
  return model.reasoning ? ['low', 'medium', 'high'] : [];
}

/** The binding of a model that the user picks from a list. */
export function bindingForCatalogModel(model: ModelInfo): ModelBinding {
  const thinkingLevels = sortThinkingLevels(catalogThinkingLevels(model));
  const [first = null] = thinkingLevels;
  return {
    id: model.modelId,
    contextWindow: model.contextWindow || model.limit?.context || CATALOG_DEFAULT_CONTEXT_WINDOW,
    contextWindowSource: 'catalog',
    maxTokens: model.maxTokens || model.limit?.output || CATALOG_DEFAULT_MAX_TOKENS,
    maxTokensSource: 'catalog',
    thinkingLevels,
    defaultThinkingLevel: thinkingLevels.includes('medium') ? 'medium' : first,
    supportsImages: null,
    supportsDocuments: null,
  };
}

/** The binding of a listed model under the id that the user typed. */
export function bindingForCatalogModelId(id: string, model: ModelInfo): ModelBinding {
  return { ...bindingForCatalogModel(model), id: id.trim() };
}

/** The binding of a model whose id no list knows. */
export function bindingForCustomModel(id: string): ModelBinding {
  return bindingForCatalogModel({ modelId: id.trim() });
}

export function bindingSupportsImages(
  binding: Pick<ModelBinding, 'supportsImages'> | undefined,
  model: Omit<ModelInfo, 'modelId'> | undefined,
): boolean {
  return binding?.supportsImages ?? (model !== undefined && modelHasCapability(model, 'vision'));
}

/** A whole number of tokens above 0, or nothing. */
export function positiveTokenCount(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
    ? Math.round(value)
    : undefined;
}

/** The window that counts, of what the catalogue publishes and what the binding holds. */
export function effectiveContextWindow(
  published: unknown,
  configured: unknown,
  source: ModelBinding['contextWindowSource'],
): number | undefined {
  const [theirs, ours] = [positiveTokenCount(published), positiveTokenCount(configured)];
  return source === 'catalog' ? (theirs ?? ours) : (ours ?? theirs);
}

const withoutZeros = (text: string) => text.replace(/\.?0+$/, '');

/** "128K", "1.05M". */
export function formatTokenCount(count: number): string {
  if (count < 1000) return String(count);
  const thousands = (count / 1000).toFixed(1);
  return Number(thousands) < 1000
    ? `${withoutZeros(thousands)}K`
    : `${withoutZeros((count / 1_000_000).toFixed(2))}M`;
}

export function formatContextWindow(count: number | null | undefined): string {
  return count && count > 0 ? formatTokenCount(count) : '—';
}
