import {
  isPlatformLanguageModel,
  type ModelBinding,
  modelIdsEqual,
  type ProviderRow,
  withPlatformImageModels,
} from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { isProviderReady, languageModelChoices } from './choices.ts';
import { imageSettingsAfterSave } from './image-settings.ts';

export interface SavedProvider {
  provider: ProviderRow;
  models: readonly ModelBinding[];
  imageModelIds: readonly string[];
  /** Neither an edited one nor a copy: it may become the default while there is no other. */
  isNew: boolean;
}

/** The changes to the settings after a provider was saved. `providers` are those before it. */
export function settingsAfterSave(
  stored: AppSettings,
  { provider, models, imageModelIds, isNew }: SavedProvider,
  providers: readonly ProviderRow[],
): Partial<AppSettings> {
  const { defaultProviderId, defaultModelId } = stored;
  // An image model is in use even if none was ever chosen: it must go on after the change.
  const used = withPlatformImageModels(stored, providers);
  const { imageGeneration: active, imageGenerationModels: imageModels } = used;
  const others = providers.filter(({ id }) => id !== provider.id);
  const isAmong = (ids: readonly string[], id: string | undefined) =>
    ids.some((other) => modelIdsEqual(other, id));
  const languageIds = models
    .map(({ id }) => id)
    .filter((modelId) => isPlatformLanguageModel({ modelId }) && !isAmong(imageModelIds, modelId));
  const [first] = languageIds;

  const isLost =
    active?.providerId === provider.id &&
    !(
      isAmong(imageModelIds, active.modelId) &&
      isAmong(
        models.map(({ id }) => id),
        active.modelId,
      )
    );
  const images = imageSettingsAfterSave({
    settings: used,
    providerId: provider.id,
    imageModelIds,
    providers: [...others, provider],
    clear: isLost,
  });

  const isUsual = ({ id }: ProviderRow) => id === defaultProviderId;
  const hasDefault = others.some(
    (other) =>
      isUsual(other) &&
      isProviderReady(other, imageModels) &&
      languageModelChoices([other], imageModels).some(({ modelId }) =>
        modelIdsEqual(modelId, defaultModelId),
      ),
  );
  if (!first) return images;
  if (isUsual(provider)) {
    return isAmong(languageIds, defaultModelId) ? images : { ...images, defaultModelId: first };
  }
  return isNew && !hasDefault
    ? { ...images, defaultProviderId: provider.id, defaultModelId: first }
    : images;
}
