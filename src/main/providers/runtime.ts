import type { Backends } from '#main/core';
import type { ModelCapabilities, SessionRecord } from '#shared/chat';
import {
  findProviderModel,
  isTessaryProvider,
  type ModelBinding,
  type ModelConfig,
  type ProviderRow,
  platformLanguageBinding,
  selectPlatformChatModel,
  type ThinkingCapabilities,
} from '#shared/models';
import { catalogModelConfigFor, type ModelsDevCatalog } from './catalog.ts';
import {
  capabilitiesFromModelConfig,
  modelConfigWithBinding,
  visionFromModelConfig,
} from './model-config.ts';

/** A provider's model as it is used: published facts, the service's defaults, the user's settings. */
export interface EffectiveModel {
  binding?: ModelBinding;
  modelConfig: ModelConfig;
  capabilities: ThinkingCapabilities;
}

export interface ProviderDefaults {
  defaultProviderId?: string;
  defaultModelId?: string;
}

const NO_CAPABILITIES: ModelCapabilities = {
  supportsReasoning: false,
  supportsVision: false,
  supportedThinkingLevels: ['off'],
};

type ModelSource = Pick<ProviderRow, 'vendorKey' | 'baseUrl' | 'apiStyle' | 'models'>;

/** The usable providers and their models, as the main process knows them. */
export interface ProviderCatalogRuntime {
  /** A model as it is used now. The catalogue must be loaded. */
  effectiveModel(provider: ModelSource, modelId: string): EffectiveModel;
  /** The service's own providers; others stay stored, but nothing uses them. */
  listRuntimeProviders(includeDisabled?: boolean): Promise<ProviderRow[]>;
  /** With what the first of its models can do, and the window that counts for each of them. */
  enrichProvider(provider: ProviderRow): ProviderRow;
  /** The same for each of them. */
  enrichProviderList(providers: ProviderRow[]): ProviderRow[];
  /** The context for `enrichSession`, read once for a whole list of sessions. */
  sessionCapabilityContext(): Promise<{ providers: ProviderRow[]; defaults: ProviderDefaults }>;
  /** The session with what its model can do; the model that a prompt would use now. */
  enrichSession<Session extends Pick<SessionRecord, 'providerId' | 'modelId'>>(
    session: Session,
    providers: readonly ProviderRow[],
    defaults: ProviderDefaults,
  ): Session & ModelCapabilities;
}

export function createProviderCatalogRuntime(
  backends: Backends,
  catalog: Pick<ModelsDevCatalog, 'ensureLoaded' | 'find'>,
): ProviderCatalogRuntime {
  function effectiveModel(provider: ModelSource, modelId: string): EffectiveModel {
    const { vendorKey, baseUrl, apiStyle } = provider;
    const stored = findProviderModel(provider, modelId);
    const binding = stored && platformLanguageBinding(stored);
    const published = catalogModelConfigFor(catalog, { vendorKey, baseUrl, apiStyle, modelId });
    const modelConfig = modelConfigWithBinding(published, binding);
    return { binding, modelConfig, capabilities: capabilitiesFromModelConfig(modelConfig) };
  }

  function capabilitiesOf(provider: ProviderRow, modelId: string | undefined): ModelCapabilities {
    if (!modelId) return NO_CAPABILITIES;
    const { modelConfig, capabilities } = effectiveModel(provider, modelId);
    return { ...capabilities, supportsVision: visionFromModelConfig(modelConfig) };
  }

  async function listRuntimeProviders(includeDisabled = false): Promise<ProviderRow[]> {
    const host = backends.host();
    await catalog.ensureLoaded();
    const { providers } = await host.call('providers.list', { includeDisabled });
    return providers.filter(isTessaryProvider);
  }

  function enrichProvider(provider: ProviderRow): ProviderRow {
    const modelId = selectPlatformChatModel(provider, undefined, undefined, {});
    const models = provider.models.map((binding) => {
      const { contextWindow } = effectiveModel(provider, binding.id).modelConfig;
      return { ...binding, contextWindow };
    });
    return { ...provider, models, ...capabilitiesOf(provider, modelId) };
  }

  return {
    effectiveModel,
    listRuntimeProviders,
    enrichProvider,
    enrichProviderList: (providers: ProviderRow[]) => providers.map(enrichProvider),

    async sessionCapabilityContext(): Promise<{
      providers: ProviderRow[];
      defaults: ProviderDefaults;
    }> {
      const providers = await listRuntimeProviders(true);
      const settings = await backends
        .getHost()
        ?.call('settings.get')
        .catch(() => undefined);
      const { defaultProviderId, defaultModelId } = settings ?? {};
      return { providers, defaults: { defaultProviderId, defaultModelId } };
    },

    enrichSession<Session extends Pick<SessionRecord, 'providerId' | 'modelId'>>(
      session: Session,
      providers: readonly ProviderRow[],
      { defaultProviderId, defaultModelId }: ProviderDefaults,
    ): Session & ModelCapabilities {
      const own = providers.find(({ id }) => id === session.providerId);
      const provider = own ?? providers.find(({ id }) => id === defaultProviderId);
      if (!provider) return { ...session, ...NO_CAPABILITIES };
      const modelId =
        (own && session.modelId) ||
        (provider.id === defaultProviderId && defaultModelId) ||
        provider.models[0]?.id ||
        provider.defaultModelId;
      return { ...session, ...capabilitiesOf(provider, modelId) };
    },
  };
}
