import {
  bindingForCatalogModel,
  MODEL_VENDOR_PREFIXES,
  type ModelBinding,
  type ModelInfo,
} from '#shared/models';

const RECOMMENDED_MODEL_COUNT = 3;
/** Per million tokens of output. A model above it is not proposed while there are others. */
const EXPENSIVE_OUTPUT_COST = 100;

const NON_CHAT_MODEL_PATTERN =
  /(embed|rerank|moderation|whisper|tts|transcri|audio|realtime|\blive\b|speech|image|dall-e|imagen|ocr|guard|deep-research|computer-use)/i;

function isRecommendable({ modelId, status, modalities, toolCall }: ModelInfo): boolean {
  return (
    status !== 'deprecated' &&
    toolCall !== false &&
    (modalities?.output?.includes('text') ?? true) &&
    !NON_CHAT_MODEL_PATTERN.test(modelId)
  );
}

/** A "vendor/model" id whose vendor is unknown. */
function hasForeignNamespace(modelId: string): boolean {
  const path = modelId.toLowerCase().split('/').slice(0, -1);
  return path.length > 0 && !path.some((part) => MODEL_VENDOR_PREFIXES.has(part));
}

const isPreviewModel = ({ experimental, status }: ModelInfo) =>
  experimental === true || status === 'beta' || status === 'alpha';

/** Points against a model, the worst first. */
const recommendationRank = (model: ModelInfo) => [
  hasForeignNamespace(model.modelId),
  model.toolCall !== true,
  (model.cost?.output ?? 0) > EXPENSIVE_OUTPUT_COST,
  isPreviewModel(model),
];

const dateOf = ({ releaseDate, lastUpdated }: ModelInfo) => releaseDate || lastUpdated || '';

function compareRecommendations(left: ModelInfo, right: ModelInfo): number {
  const others = recommendationRank(right);
  for (const [index, isWorse] of recommendationRank(left).entries()) {
    if (isWorse !== others[index]) return isWorse ? 1 : -1;
  }
  const [date, otherDate] = [dateOf(left), dateOf(right)];
  if (date !== otherDate) return date > otherDate ? -1 : 1;
  return (right.cost?.output ?? -1) - (left.cost?.output ?? -1);
}

/**
 * The models that a new provider starts with: the newest good one of each family. Of a list that
 * the public catalogue knows nothing of, the first one.
 */
export function recommendModels(
  models: readonly ModelInfo[],
  count = RECOMMENDED_MODEL_COUNT,
): ModelBinding[] {
  const candidates = models.filter(isRecommendable);
  if (!candidates.some(({ catalogSource }) => catalogSource)) {
    return candidates.slice(0, Math.min(count, 1)).map(bindingForCatalogModel);
  }
  const families = new Map<string, ModelInfo>();
  for (const model of candidates.toSorted(compareRecommendations)) {
    const family = (model.family || model.modelId).toLowerCase();
    if (!families.has(family)) families.set(family, model);
  }
  return [...families.values()].slice(0, Math.max(count, 0)).map(bindingForCatalogModel);
}
