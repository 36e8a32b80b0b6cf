import { type AppState, providerAccountLabel, providerDisplayLabel } from '#renderer/store';
import {
  findProviderModel,
  imageGenerationBindings,
  isReadyProvider,
  type ModelOption,
  modelIdsEqual,
  modelMatchesQuery,
  type ProviderRow,
  providerModelOptions,
} from '#shared/models';

/** The models of one provider that can be talked to. */
export interface ModelGroup {
  provider: ProviderRow;
  /** The heading above them. */
  providerDisplayName: string;
  models: ModelOption[];
}

export interface OfferedModel {
  provider: ProviderRow;
  model: ModelOption;
}

type Settings = AppState['settings'];

/** The models of all providers that are set up, in the user's order; with a query those it finds. */
export function modelGroups(
  providers: readonly ProviderRow[],
  providerModels: AppState['providerModels'],
  settings: Settings,
  query = '',
): ModelGroup[] {
  const images = imageGenerationBindings(
    settings?.imageGenerationModels,
    settings?.imageGeneration,
  );
  return providers
    .filter((provider) => provider.enabled && isReadyProvider(provider))
    .map((provider) => ({
      provider,
      providerDisplayName: providerAccountLabel(provider),
      models: providerModelOptions(provider, providerModels[provider.id] ?? [], images).filter(
        (model) =>
          modelMatchesQuery(
            model,
            providerDisplayLabel(provider),
            query,
            findProviderModel(provider, model.modelId)?.alias,
          ),
      ),
    }))
    .filter(({ models }) => models.length > 0);
}

export function isSameModel(
  { provider, model }: OfferedModel,
  providerId: string | undefined,
  modelId: string | undefined,
): boolean {
  return provider.id === providerId && modelIdsEqual(model.modelId, modelId);
}
