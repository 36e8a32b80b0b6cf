import { api } from '#renderer/foundation';
import type { SessionRecord } from '#shared/chat';
import {
  bindingForCatalogModel,
  findProviderModel,
  isPlatformLanguageModel,
  isTessaryProvider,
  type ModelBinding,
  type ModelInfo,
  modelIdsEqual,
  type ProviderRow,
  platformLanguageBinding,
} from '#shared/models';
import { hasSubscription } from '../prompts/chat-access.ts';

/** Callers show the text of this key. */
const FAILED = 'settings.modelsFetchFailed';

type Changed = Pick<ProviderRow, 'id' | 'updatedAt' | 'baseUrl' | 'apiStyle' | 'models'>;

const isUsable = (row: ProviderRow) => row.enabled && row.hasSecret;

async function findProvider(id: string): Promise<ProviderRow | undefined> {
  const { providers } = await api.listProviders();
  return providers.find((row) => row.id === id);
}

/**
 * Adds one of the service's models to the stored provider, as `provider` binds it. Fails when the
 * stored one has changed since that was read.
 */
export async function addRemoteModelToProvider(provider: Changed, modelId: string): Promise<void> {
  const row = await findProvider(provider.id);
  const isSame =
    row?.updatedAt === provider.updatedAt &&
    row.baseUrl === provider.baseUrl &&
    row.apiStyle === provider.apiStyle;
  if (!row || !isSame || !isUsable(row) || !isTessaryProvider(row)) throw new Error(FAILED);
  if (!isPlatformLanguageModel({ modelId })) throw new Error(FAILED);
  if (findProviderModel(row, modelId)) return;
  const binding = provider.models.find(({ id }) => id === modelId);
  if (!binding) throw new Error(FAILED);
  const models = [...row.models, binding];
  const answer = await api.updateProvider({ id: row.id, models });
  if (!answer.provider) throw new Error(FAILED);
}

/** The provider's models, and behind them what it does not have yet of those at the service. */
function withServiceModels(
  { models }: Pick<ProviderRow, 'models'>,
  offered: readonly ModelInfo[],
): ModelBinding[] {
  const bound = models.map(platformLanguageBinding);
  for (const model of offered.filter(isPlatformLanguageModel)) {
    if (findProviderModel({ models: bound }, model.modelId)) continue;
    bound.push(platformLanguageBinding(bindingForCatalogModel(model)));
  }
  return bound;
}

/** The service's provider with all models that the service has now. Nothing is stored. */
export async function refreshProviderModelsFromRemote(provider: ProviderRow): Promise<ProviderRow> {
  if (!isUsable(provider) || !isTessaryProvider(provider)) throw new Error(FAILED);
  const { models, source } = await api.listProviderModels({
    providerId: provider.id,
    source: 'refresh',
  });
  if (source !== 'remote') throw new Error(FAILED);
  return { ...provider, models: withServiceModels(provider, models) };
}

/** The service's provider, when the session's own is gone and this one can take its place. */
export function replacementProvider(
  session: SessionRecord | undefined,
  providers: readonly ProviderRow[],
  defaultProviderId: string | undefined,
): ProviderRow | undefined {
  if (!session?.providerId || !session.modelId) return undefined;
  const isOurs = (session.source ?? 'desktop') === 'desktop';
  if (!isOurs || providers.some(({ id }) => id === session.providerId)) return undefined;
  const provider = providers.find(({ id }) => id === defaultProviderId);
  return provider && isUsable(provider) && isTessaryProvider(provider) ? provider : undefined;
}

/**
 * Moves a session whose provider is gone to the service's, with the model it had. Nothing when
 * `isCurrent` fails on the way, or when the account may not use the service's models.
 */
export async function syncPlatformSessionModel(
  session: SessionRecord,
  provider: ProviderRow,
  isCurrent: () => boolean,
): Promise<{ session: SessionRecord; provider: ProviderRow } | undefined> {
  if (!isCurrent() || !(await hasSubscription()) || !isCurrent()) return undefined;

  const { models, source } = await api.listProviderModels({
    providerId: provider.id,
    source: 'refresh',
  });
  if (!isCurrent()) return undefined;
  const model = models.find(
    (other) => modelIdsEqual(other.modelId, session.modelId) && isPlatformLanguageModel(other),
  );
  if (source !== 'remote' || !model) throw new Error(FAILED);
  const { modelId } = model;

  const bound = withServiceModels(provider, [model]);
  await addRemoteModelToProvider({ ...provider, models: bound }, modelId);
  if (!isCurrent()) return undefined;

  const row = await findProvider(provider.id);
  if (!isCurrent() || !row || !isUsable(row)) return undefined;
  const { mode, thinkingLevel } = session;
  const answer = await api.configureSession(session.id, {
    mode,
    providerId: row.id,
    modelId,
    thinkingLevel,
  });
  return isCurrent() ? { session: answer.session, provider: row } : undefined;
}
