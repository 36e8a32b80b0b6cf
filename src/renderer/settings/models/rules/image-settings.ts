import {
  type ImageGenerationBinding,
  imageGenerationBindings,
  MAX_IMAGE_GENERATION_MODELS,
  modelIdsEqual,
  type ProviderRow,
} from '#shared/models';
import type { AppSettings } from '#shared/settings';

type ImageSettings = Pick<AppSettings, 'imageGeneration' | 'imageGenerationModels'>;

const isSame = (left: ImageGenerationBinding, right: ImageGenerationBinding) =>
  left.providerId === right.providerId && modelIdsEqual(left.modelId, right.modelId);

/** Whether images can be asked for from this model as its provider is set up. */
export function canServeModel(provider: ProviderRow | undefined, modelId: string): boolean {
  return (
    provider?.enabled === true &&
    provider.authKind !== 'oauth' &&
    provider.baseUrl !== '' &&
    (provider.hasSecret || provider.authKind === 'none') &&
    provider.models.some(({ id }) => id === modelId)
  );
}

/** Cuts the list to the length that the settings keep. The active model always stays in it. */
function capImageBindings(
  bindings: ImageGenerationBinding[],
  active: ImageGenerationBinding | undefined,
): ImageGenerationBinding[] {
  const kept = bindings.slice(0, MAX_IMAGE_GENERATION_MODELS);
  const late = bindings
    .slice(MAX_IMAGE_GENERATION_MODELS)
    .find((binding) => active && isSame(binding, active));
  return late ? [...kept.slice(0, -1), late] : kept;
}

/** The settings of image models after a provider was saved with these. */
export function imageSettingsAfterSave(options: {
  settings: ImageSettings;
  providerId: string;
  imageModelIds: readonly string[];
  /** All providers, the saved one as it is now. */
  providers: readonly ProviderRow[];
  /** The active model is no longer on offer. */
  clear?: boolean;
}): Required<ImageSettings> {
  const { settings, providerId, imageModelIds, providers, clear = false } = options;
  const active = settings.imageGeneration ?? undefined;
  const isOwn = active?.providerId === providerId;
  const own = [...new Set(imageModelIds)].map((modelId) => ({ providerId, modelId }));
  const kept =
    active && (!isOwn || own.some((binding) => isSame(binding, active))) ? active : undefined;

  const others = imageGenerationBindings(settings.imageGenerationModels, active).filter(
    (binding) => binding.providerId !== providerId,
  );
  const rowOf = (binding: ImageGenerationBinding) =>
    providers.find(({ id }) => id === binding.providerId);
  const bindings = capImageBindings([...others, ...own].filter(rowOf), kept);

  const isBindingUsable = (binding: ImageGenerationBinding) =>
    canServeModel(rowOf(binding), binding.modelId);
  const isGone = clear || (isOwn && own.length === 0);
  // An active model whose provider is switched off gives way only to a usable one.
  const resting = kept && rowOf(kept) ? kept : undefined;
  const next = kept && isBindingUsable(kept) ? kept : (bindings.find(isBindingUsable) ?? resting);
  return { imageGenerationModels: bindings, imageGeneration: (!isGone && next) || null };
}
