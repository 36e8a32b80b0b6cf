import { mentions } from '#shared/search';
import { bindingSupportsImages, type ModelInfo, modelHasCapability } from './catalog.ts';
import { modelIdsEqual } from './ids.ts';
import { type ImageGenerationBinding, isImageGenerationModel } from './images.ts';
import type { ModelBinding, ProviderRow } from './records.ts';
import { isPlatformLanguageModel } from './service-models.ts';

/** An entry of a model menu. */
export interface ModelOption extends ModelInfo {
  displayName: string;
  providerId: string;
}

type ChosenModels = Pick<ProviderRow, 'models' | 'defaultModelId'>;

/** The ids of the models that the user chose for a provider, each once. */
export function providerModelIds({ models, defaultModelId }: ChosenModels): string[] {
  const chosen = new Set(models.map(({ id }) => id.trim()).filter(Boolean));
  return chosen.size > 0 ? [...chosen] : [defaultModelId?.trim() ?? ''].filter(Boolean);
}

/** The menu's entries for a provider: the chosen models that can be talked to. */
export function providerModelOptions(
  provider: ChosenModels & Pick<ProviderRow, 'id'>,
  catalogModels: readonly ModelInfo[],
  imageModels: readonly ImageGenerationBinding[],
): ModelOption[] {
  return providerModelIds(provider)
    .filter((modelId) => isPlatformLanguageModel({ modelId }))
    .filter((modelId) => !isImageGenerationModel(imageModels, provider.id, modelId))
    .map((modelId) => ({
      ...(catalogModels.find((model) => modelIdsEqual(model.modelId, modelId)) ?? {
        capabilities: ['text'],
        source: 'user',
      }),
      modelId,
      displayName: modelId,
      providerId: provider.id,
    }));
}

export function findProviderModel(
  provider: Pick<ProviderRow, 'models'> | undefined,
  modelId: string | null | undefined,
): ModelBinding | undefined {
  return provider?.models.find(({ id }) => modelIdsEqual(id, modelId));
}

/** The user's own name for a model, else its display name, else its id. */
export function modelDisplayLabel(
  provider: Pick<ProviderRow, 'models'> | undefined,
  modelId: string,
  displayName?: string,
): string {
  return findProviderModel(provider, modelId)?.alias?.trim() || displayName?.trim() || modelId;
}

export function modelBadges(
  option: ModelInfo,
  provider: Pick<ProviderRow, 'models'> | undefined,
): ('reasoning' | 'vision')[] {
  const badges: ('reasoning' | 'vision')[] = [];
  if (modelHasCapability(option, 'reasoning')) badges.push('reasoning');
  const binding = findProviderModel(provider, option.modelId);
  if (bindingSupportsImages(binding, option)) badges.push('vision');
  return badges;
}

/** Whether a menu shows the model for what the user typed. */
export function modelMatchesQuery(
  option: ModelInfo,
  providerName: string | undefined,
  query: string,
  alias?: string,
): boolean {
  return mentions([option.modelId, alias, option.displayName, option.family, providerName], query);
}
