import {
  type ImageGenerationBinding,
  isImageGenerationModel,
  isPlatformLanguageModel,
  isReadyProvider,
  isTessaryProvider,
  type ProviderRow,
  platformMediaModelBindings,
  providerModelIds,
} from '#shared/models';

/** A model that can be talked to, and who offers it. */
export interface ModelPair {
  provider: ProviderRow;
  modelId: string;
}

/** Identifies a model of a provider. Letter case does not count. */
export const modelPairKey = ({ provider, modelId }: ModelPair) =>
  `${provider.id}/${modelId.trim().toLowerCase()}`;

type ImageModels = readonly ImageGenerationBinding[];

const isLanguageModel = (modelId: string) => isPlatformLanguageModel({ modelId });

/** Whether the user can edit it. Others belong to a plugin, or to an account that signs in elsewhere. */
const isEditableServiceProvider = (row: ProviderRow) =>
  isTessaryProvider(row) && !row.ownerPluginId && !row.hasOauth;

/** The service's providers that the user set up, with the media models that come with each. */
export function editableProviders(providers: readonly ProviderRow[]): ProviderRow[] {
  return providers
    .filter(isEditableServiceProvider)
    .map((row) => ({ ...row, models: platformMediaModelBindings(row.models) }));
}

/** The models that can be chosen to talk to, provider by provider. */
export function languageModelChoices(
  providers: readonly ProviderRow[],
  imageModels: ImageModels = [],
): ModelPair[] {
  return providers.flatMap((provider) =>
    providerModelIds(provider)
      .filter(isLanguageModel)
      .filter((modelId) => !isImageGenerationModel(imageModels, provider.id, modelId))
      .map((modelId) => ({ provider, modelId })),
  );
}

/** Whether the provider can be talked to as it is set up. */
export function isProviderReady(provider: ProviderRow, imageModels: ImageModels = []): boolean {
  return (
    provider.enabled &&
    isReadyProvider(provider) &&
    languageModelChoices([provider], imageModels).length > 0
  );
}
