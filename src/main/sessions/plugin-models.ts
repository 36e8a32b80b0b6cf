import { THINKING_LEVELS, type ThinkingLevel } from '#shared/chat';
import {
  isPlatformLanguageModel,
  isReadyProvider,
  isTessaryProvider,
  type ProviderRow,
  platformLanguageBinding,
  selectPlatformChatModel,
  selectPlatformChatProvider,
} from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { trimmed } from '#shared/values';

/** A model that plugins can ask, and that sessions of theirs can be held with. */
export interface ReadyPluginModel {
  /** "<provider id>/<model id>". */
  key: string;
  providerId: string;
  providerName: string;
  modelId: string;
  label: string;
  /** The user's own name for it. */
  alias?: string;
  /** The user lets agents choose it for a subagent. */
  availableForSubagents: boolean;
  /** True for one model at most. */
  isDefault: boolean;
  supportsReasoning: boolean;
  thinkingLevels: ThinkingLevel[];
}

/** The models that can be used now, in the order of the providers. */
export function listReadyPluginModels(
  providers: readonly ProviderRow[],
  settings: Pick<AppSettings, 'defaultProviderId' | 'defaultModelId'> = {},
): ReadyPluginModel[] {
  const enabled = providers.filter(
    (provider) => provider.enabled !== false && isTessaryProvider(provider),
  );
  const preferred = selectPlatformChatProvider(enabled, undefined, settings);
  const preferredModel =
    preferred && selectPlatformChatModel(preferred, undefined, undefined, settings);

  const models = enabled.filter(isReadyProvider).flatMap((provider) => {
    const { id: providerId, name: providerName, defaultModelId } = provider;
    const bindings = provider.models.length > 0 ? provider.models : [{ id: defaultModelId ?? '' }];
    return bindings.map(platformLanguageBinding).flatMap((binding): ReadyPluginModel | [] => {
      const modelId = binding.id.trim();
      if (!modelId || !isPlatformLanguageModel({ modelId })) return [];
      const alias = trimmed(binding.alias);
      const own = binding.thinkingLevels?.length ? binding.thinkingLevels : undefined;
      const thinkingLevels = [...(own ?? provider.supportedThinkingLevels ?? ['off' as const])];
      return {
        key: `${providerId}/${modelId}`,
        providerId,
        providerName,
        modelId,
        label: `${modelId} (${providerName})`,
        ...(alias && { alias }),
        availableForSubagents: binding.availableForSubagents === true,
        isDefault: false,
        supportsReasoning:
          thinkingLevels.some((level) => level !== 'off') ||
          (!own && provider.supportsReasoning === true),
        thinkingLevels,
      };
    });
  });
  const usual = models.find(
    ({ providerId, modelId }) => providerId === preferred?.id && modelId === preferredModel,
  );
  if (usual) usual.isDefault = true;
  return models;
}

/** The two halves of a model's key. The id of a model may hold slashes, that of a provider none. */
export function parsePluginModelKey(
  key: string,
): { providerId: string; modelId: string } | undefined {
  const slash = key.indexOf('/');
  if (slash <= 0 || slash === key.length - 1) return undefined;
  return { providerId: key.slice(0, slash), modelId: key.slice(slash + 1) };
}

export function asPluginThinkingLevel(value: unknown): ThinkingLevel {
  return THINKING_LEVELS.find((level) => level === value) ?? 'off';
}
