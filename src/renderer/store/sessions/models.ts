import type { SessionThinkingLevel } from '#shared/chat';
import {
  findProviderModel,
  modelIdsEqual,
  resolveDefaultThinkingLevel,
  resolveDefaultThinkingLevelOrOff,
  selectPlatformChatModel,
} from '#shared/models';
import { withModelThinkingSupport } from '../rules/providers.ts';
import type { AppState } from '../state.ts';

export interface ModelChoice {
  providerId?: string;
  modelId?: string;
}

/** The chosen model, completed by the usual one and by what the provider has. */
export function completeModelChoice(
  choice: ModelChoice,
  { settings, providers }: Pick<AppState, 'settings' | 'providers'>,
): ModelChoice {
  const usual = settings ?? {};
  const providerId = choice.providerId ?? usual.defaultProviderId;
  const provider = providers.find(({ id }) => id === providerId);
  const isUsual = providerId === usual.defaultProviderId;
  // A model without a provider, as of an imported chat, may be another tool's.
  const isForeign = !choice.providerId && provider && !findProviderModel(provider, choice.modelId);
  const modelId =
    (isForeign ? undefined : choice.modelId) ??
    (provider
      ? selectPlatformChatModel(provider, undefined, undefined, usual)
      : isUsual && usual.defaultModelId) ??
    undefined;
  return { ...(providerId && { providerId }), ...(modelId && { modelId }) };
}

/** The thinking level of a session's model unless one is chosen. */
export function defaultThinkingLevel(
  { providerId, modelId }: ModelChoice,
  { providers, providerModels }: Pick<AppState, 'providers' | 'providerModels'>,
): SessionThinkingLevel | undefined {
  const provider = providers.find(({ id }) => id === providerId);
  const binding = findProviderModel(provider, modelId);
  if (!provider || !binding) return undefined;
  const listedModels = providerModels[provider.id] ?? [];
  const isListed = listedModels.some((model) => modelIdsEqual(model.modelId, modelId));
  const resolve = isListed ? resolveDefaultThinkingLevel : resolveDefaultThinkingLevelOrOff;
  const view = withModelThinkingSupport(provider, modelId, listedModels);
  return resolve(binding, view.supportedThinkingLevels);
}
