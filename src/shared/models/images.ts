/*
 * Reads, merges and completes the choice of image models, each a pair of provider id and model id.
 * parseImageGenerationBinding turns an untyped value into such a pair or throws, while the other
 * functions take typed pairs and leave their inputs unchanged. withPlatformImageModels merges
 * through imageGenerationBindings, which shares its test of sameness with isImageGenerationModel,
 * so what counts as a duplicate in a list also counts as a match in a lookup.
 */
import { CodedError } from '#shared/errors';
import { record, trimmed } from '#shared/values';
import { modelIdsEqual } from './ids.ts';
import type { ProviderRow } from './records.ts';
import { isTessaryProvider } from './service.ts';
import { PLATFORM_IMAGE_MODELS } from './service-models.ts';

/** A model that makes images, and who offers it. */
export interface ImageGenerationBinding {
  providerId: string;
  modelId: string;
}

/** How many the settings keep. The active one always stays. */
export const MAX_IMAGE_GENERATION_MODELS = 128;

const MAX_PROVIDER_ID_LENGTH = 128;
const MAX_MODEL_ID_LENGTH = 256;

/** The image model of the settings, without blanks; nothing when none is chosen. */
export function parseImageGenerationBinding(value: unknown): ImageGenerationBinding | undefined {
  if (value === undefined || value === null) return undefined;
  const binding = record(value);
  const invalid = (what: string) => new CodedError('INVALID_ARGUMENT', what);
  if (!binding) throw invalid('imageGeneration must be an object');
  const idIn = (field: keyof ImageGenerationBinding, maxLength: number) => {
    const id = trimmed(binding[field]);
    // The length is that of the raw value: 120 characters within 10 blanks exceed the 128 of a
    // provider id.
    if (id && String(binding[field]).length <= maxLength) return id;
    throw invalid(`imageGeneration.${field} is invalid`);
  };
  return {
    providerId: idIn('providerId', MAX_PROVIDER_ID_LENGTH),
    modelId: idIn('modelId', MAX_MODEL_ID_LENGTH),
  };
}

type MaybeBinding = ImageGenerationBinding | null | undefined;

/**
 * Provider ids must match exactly, model ids regardless of case and outer blanks. A blank model id
 * equals nothing, not even itself.
 */
const sameImageGenerationBinding = (left: ImageGenerationBinding, right: ImageGenerationBinding) =>
  left.providerId === right.providerId && modelIdsEqual(left.modelId, right.modelId);

/** The models on offer, each once, the active one among them. */
export function imageGenerationBindings(
  candidates: readonly ImageGenerationBinding[] | null | undefined,
  active: MaybeBinding,
): ImageGenerationBinding[] {
  const bindings: ImageGenerationBinding[] = [];
  // The active one comes last, so an equal candidate keeps its place and spelling.
  for (const binding of [...(candidates ?? []), active]) {
    if (binding && !bindings.some((kept) => sameImageGenerationBinding(kept, binding))) {
      bindings.push(binding);
    }
  }
  return bindings;
}

export function isImageGenerationModel(
  bindings: MaybeBinding | readonly ImageGenerationBinding[],
  providerId: string | null | undefined,
  modelId: string | null | undefined,
): boolean {
  if (!providerId || !modelId) return false;
  // Wrapping and flattening lets a single binding, null and a list take the same path; null
  // survives it, hence the check.
  return [bindings]
    .flat()
    .some((binding) => binding && sameImageGenerationBinding(binding, { providerId, modelId }));
}

interface ImageSettings {
  imageGeneration?: ImageGenerationBinding | null;
  imageGenerationModels?: ImageGenerationBinding[];
  defaultProviderId?: string;
}

/** The image models of the settings, with those that the user's service providers bring. */
export function withPlatformImageModels(
  { imageGeneration, imageGenerationModels, defaultProviderId }: ImageSettings,
  providers: readonly ProviderRow[],
): Required<Pick<ImageSettings, 'imageGeneration' | 'imageGenerationModels'>> {
  const own = providers.filter(isTessaryProvider);
  const offered = own.flatMap(({ id: providerId }) =>
    PLATFORM_IMAGE_MODELS.map((modelId) => ({ providerId, modelId })),
  );
  const ready = own.filter(({ enabled, hasSecret }) => enabled && hasSecret);
  // A default provider that is not ready gives no model, even if another one is; without a
  // default, exactly one must be ready.
  const usual = defaultProviderId
    ? ready.find(({ id }) => id === defaultProviderId)
    : ready.length === 1 && ready[0];
  // The user's own models come first and win over equal offered ones. Offered models need no ready
  // provider, and an explicit choice stays whatever the state of its provider.
  return {
    imageGenerationModels: imageGenerationBindings(
      [...imageGenerationBindings(imageGenerationModels, imageGeneration), ...offered],
      null,
    ),
    imageGeneration:
      imageGeneration ??
      (usual ? { providerId: usual.id, modelId: PLATFORM_IMAGE_MODELS[0] } : null),
  };
}
