import { type SessionRecord, THINKING_LEVELS, type ThinkingLevel } from '#shared/chat';
import {
  catalogThinkingLevels,
  findProviderModel,
  type ModelInfo,
  modelIdsEqual,
  type ProviderRow,
  sortThinkingLevels,
} from '#shared/models';

/** A provider with what one of its models can do. */
export type ThinkingProvider = Pick<ProviderRow, 'supportsReasoning' | 'supportedThinkingLevels'>;

/** The thinking levels in rising order; none for a model that does not think. */
export function supportedThinkingLevels({
  supportsReasoning,
  supportedThinkingLevels: levels,
}: ThinkingProvider): ThinkingLevel[] {
  if (!supportsReasoning || !Array.isArray(levels)) return [];
  return THINKING_LEVELS.filter((level) => levels.includes(level));
}

/**
 * The provider with the thinking levels of one of its models: those that the user has set up, else
 * those that lists name. An unknown model is offered all of them.
 */
export function withModelThinkingSupport<
  Provider extends ThinkingProvider & Pick<ProviderRow, 'models'>,
>(
  provider: Provider,
  modelId: string | undefined,
  listedModels: readonly ModelInfo[] = [],
): Provider {
  if (!modelId) return provider;
  const own = findProviderModel(provider, modelId)?.thinkingLevels;
  const listed = listedModels.find((model) => modelIdsEqual(model.modelId, modelId));
  const known = listed && (own ?? catalogThinkingLevels(listed));
  const levels = own?.length ? own : (known ?? THINKING_LEVELS);
  return {
    ...provider,
    supportsReasoning: levels.some((level) => level !== 'off'),
    supportedThinkingLevels: sortThinkingLevels(levels),
  };
}

export interface ThinkingChoice<Provider extends ThinkingProvider> {
  provider: Provider;
  modelId: string | undefined;
  activeSession: SessionRecord | undefined;
  /** The provider as the lists of models describe it. */
  catalogThinkingProvider: Provider;
}

/** The main process's facts about the session's own model count more than those of lists. */
export function createThinkingProviderView<Provider extends ThinkingProvider & { id: string }>({
  provider,
  modelId,
  activeSession,
  catalogThinkingProvider,
}: ThinkingChoice<Provider>): Provider {
  const isItsOwn = activeSession?.providerId === provider.id && activeSession.modelId === modelId;
  if (!isItsOwn || typeof activeSession.supportsReasoning !== 'boolean') {
    return catalogThinkingProvider;
  }
  const { supportsReasoning, supportedThinkingLevels: levels = ['off'] } = activeSession;
  const view = { ...provider, supportsReasoning, supportedThinkingLevels: levels };
  return supportedThinkingLevels(view).length > 0 ? view : catalogThinkingProvider;
}

type Named = Pick<ProviderRow, 'name' | 'oauthAccountLabel'>;

/** The account that a provider is used with, or its name. */
export function providerAccountLabel({ name, oauthAccountLabel = '' }: Named): string {
  return oauthAccountLabel.trim() || name.trim();
}

export function providerDisplayLabel(provider: Named): string {
  const [account, name] = [providerAccountLabel(provider), provider.name.trim()];
  return account === name ? name : `${account} ${name}`;
}
