import type { ThinkingLevel } from '#shared/chat';
import { bindingForCustomModel, type ModelInfo } from './catalog.ts';
import { modelIdsEqual, pathLeaf } from './ids.ts';
import { type ModelBinding, OAUTH_AUTH_KIND, type ProviderRow } from './records.ts';

/** The service's models that make images, the default first, and the one that makes videos. */
export const PLATFORM_IMAGE_MODELS = ['gpt-image-2.5-flare', 'gpt-image-2.5-sunburst'] as const;
export const PLATFORM_VIDEO_MODEL = 'MiniMax-H3';
const PLATFORM_MEDIA_MODELS = [...PLATFORM_IMAGE_MODELS, PLATFORM_VIDEO_MODEL];

const NON_LANGUAGE_WORDS =
  'embed|rerank|moderation|sensevoice|whisper|tts|transcri|speech|image|dall-e|imagen|video|sora|veo|seedance|kling';
const NON_LANGUAGE_MODEL_ID = new RegExp(NON_LANGUAGE_WORDS, 'i');
/** The service's video model says nothing in its name. */
const NON_LANGUAGE_ID = new RegExp(`${NON_LANGUAGE_WORDS}|minimax-h3`, 'i');

export function platformMediaKind(modelId: string | undefined): 'image' | 'video' | undefined {
  if (PLATFORM_IMAGE_MODELS.some((id) => modelIdsEqual(id, modelId))) return 'image';
  return modelIdsEqual(PLATFORM_VIDEO_MODEL, modelId) ? 'video' : undefined;
}

/** Whether a model can be talked to. */
export function isPlatformLanguageModel({
  modelId,
  modalities,
}: Pick<ModelInfo, 'modelId' | 'modalities'>): boolean {
  if (platformMediaKind(modelId) || NON_LANGUAGE_MODEL_ID.test(modelId)) return false;
  return modalities?.output?.includes('text') ?? true;
}

interface LanguageDefaults {
  contextWindow: number;
  thinkingLevels?: ThinkingLevel[];
}

const DEFAULT_CONTEXT_WINDOW = 272_000;

const LANGUAGE_DEFAULTS: [id: RegExp, defaults: LanguageDefaults][] = [
  [
    /^deepseek-v4\.1-flash$/,
    { contextWindow: 1_000_000, thinkingLevels: ['none', 'low', 'high', 'max'] },
  ],
  [
    /^gpt.*-(?:sol|astra|terra)(?:$|[-.:])/,
    {
      contextWindow: DEFAULT_CONTEXT_WINDOW,
      thinkingLevels: ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
    },
  ],
  [
    /^gpt.*-luna(?:$|[-.:])/,
    {
      contextWindow: DEFAULT_CONTEXT_WINDOW,
      thinkingLevels: ['low', 'medium', 'high', 'xhigh', 'max'],
    },
  ],
  [
    /^grok(?:$|[-.])/,
    { contextWindow: DEFAULT_CONTEXT_WINDOW, thinkingLevels: ['low', 'medium', 'high', 'xhigh'] },
  ],
];

/** The abilities of the service's models, which the public catalogue does not know. */
export function platformLanguageDefaults(modelId: string): LanguageDefaults {
  const id = pathLeaf(modelId.trim().toLowerCase());
  const known = LANGUAGE_DEFAULTS.find(([pattern]) => pattern.test(id))?.[1];
  return known ?? { contextWindow: DEFAULT_CONTEXT_WINDOW };
}

/** The binding with the service's defaults where the user has set nothing else. */
export function platformLanguageBinding(binding: ModelBinding): ModelBinding {
  if (NON_LANGUAGE_ID.test(binding.id)) return binding;
  const { contextWindow, thinkingLevels } = platformLanguageDefaults(binding.id);
  const laid = { ...binding };
  if (binding.contextWindowSource === 'catalog') laid.contextWindow = contextWindow;
  if (!thinkingLevels || binding.thinkingLevelsSource === 'user') return laid;
  const chosen = binding.defaultThinkingLevel;
  const stays = chosen === 'omit' || thinkingLevels.some((level) => level === chosen);
  const [first = null] = thinkingLevels;
  const preset = thinkingLevels.includes('medium') ? 'medium' : first;
  return { ...laid, thinkingLevels, defaultThinkingLevel: stays ? chosen : preset };
}

/** The bindings of the service's provider: those given, then its media models. */
export function platformMediaModelBindings(models: readonly ModelBinding[] = []): ModelBinding[] {
  const language = models.filter(({ id }) => !platformMediaKind(id)).map(platformLanguageBinding);
  const media = PLATFORM_MEDIA_MODELS.map((id) => ({
    ...(models.find((binding) => modelIdsEqual(binding.id, id)) ?? bindingForCustomModel(id)),
    id,
    thinkingLevels: [],
    defaultThinkingLevel: null,
    availableForSubagents: false,
    nativeWebSearch: false,
  }));
  return [...language, ...media];
}

/** The members of the settings that name the usual model. */
interface ChatDefaults {
  defaultProviderId?: string;
  defaultModelId?: string;
}

/** Whether a provider has what its requests need. */
export const isReadyProvider = ({
  hasSecret,
  hasOauth,
  authKind,
}: Pick<ProviderRow, 'hasSecret' | 'hasOauth' | 'authKind'>) =>
  hasSecret || hasOauth || authKind === 'none';

/** The provider of a chat: the one asked for, else the default, else one that is ready. */
export function selectPlatformChatProvider<Row extends ProviderRow>(
  rows: readonly Row[],
  requestedId: string | undefined,
  { defaultProviderId }: ChatDefaults,
): Row | undefined {
  return (
    rows.find(({ id }) => id === requestedId) ??
    rows.find(({ id }) => id === defaultProviderId) ??
    rows.find(isReadyProvider) ??
    rows[0]
  );
}

/** The model of a chat. What was asked for counts only with the provider it was asked of. */
export function selectPlatformChatModel(
  provider: ProviderRow,
  requestedProviderId: string | undefined,
  requestedModelId: string | undefined,
  { defaultProviderId, defaultModelId }: ChatDefaults,
): string | undefined {
  return [
    provider.id === requestedProviderId ? requestedModelId : undefined,
    provider.id === defaultProviderId ? defaultModelId : undefined,
    ...provider.models.map(({ id }) => id),
    provider.defaultModelId,
  ].find((modelId) => modelId && isPlatformLanguageModel({ modelId }));
}

/** A vendor account that no longer offers the model. */
export function isMissingOAuthModel(
  { providerId, modelId }: { providerId?: string; modelId?: string },
  providers: readonly ProviderRow[],
): boolean {
  if (!providerId?.trim() || !modelId?.trim()) return false;
  const provider = providers.find(({ id }) => id === providerId.trim());
  return (
    provider?.authKind === OAUTH_AUTH_KIND &&
    provider.models.length > 0 &&
    !provider.models.some(({ id }) => modelIdsEqual(id, modelId))
  );
}
