/*
 * Settles which provider, model, key and thinking level a turn runs with. The resolver narrows the
 * choice in a fixed order: usable providers, one provider, its key, one model, then the thinking
 * level that model allows. Each step needs the result of the one before, and the first that finds
 * nothing ends the launch with a coded error. What is left goes through `launchProvider`, which
 * shapes it for the sidecar.
 */
import type { Backends } from '#main/core';
import {
  type EffectiveModel,
  type ProviderCatalogRuntime,
  visionFromModelConfig,
} from '#main/providers';
import type { SessionRecord, SessionThinkingLevel } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import {
  type ApiStyle,
  assertTessaryProvider,
  clampThinkingLevel,
  imageGenerationBindings,
  isImageGenerationModel,
  isTessaryProvider,
  nativeWebSearchTransport,
  normalizeApiStyle,
  normalizeThinkingLevel,
  type ProviderRow,
  resolveNativeWebSearch,
  selectPlatformChatModel,
  selectPlatformChatProvider,
} from '#shared/models';
import { normalizeProviderHeaders } from '#shared/network';
import type { AppSettings } from '#shared/settings';
import type { LaunchProvider } from '#shared/sidecar';
import type { LaunchOverrides } from '../ports.ts';

/** The model that a session talks to now, ready to be asked. */
export interface ChatModel {
  provider: LaunchProvider;
  thinkingLevel: SessionThinkingLevel;
  /** All providers that may be used. */
  rows: ProviderRow[];
}

export type ResolveChatModel = (
  session: Partial<SessionRecord>,
  settings: AppSettings,
  overrides?: LaunchOverrides,
) => Promise<ChatModel>;

/** The protocols behind the formats, as far as a model can search the web in them by itself. */
const WIRE_APIS: Partial<Record<ApiStyle, string>> = {
  responses: 'openai-responses',
  anthropic_messages: 'anthropic-messages',
};

export function launchProvider(
  row: ProviderRow,
  modelId: string,
  apiKey: string,
  { binding, modelConfig, capabilities }: EffectiveModel,
): LaunchProvider {
  const { id, name, vendorKey, authKind } = row;
  const modelWebSearch = binding?.nativeWebSearch === true;
  // The model's own web search may need another endpoint than the row names, so the base URL and
  // the format below are both taken from `endpoint`; mixing one of them with the row's would pair
  // an address with the wrong protocol.
  const endpoint = nativeWebSearchTransport({ ...row, enabled: modelWebSearch });
  const apiStyle = normalizeApiStyle(endpoint.apiStyle);
  // A format that `WIRE_APIS` lacks, such as `chat_completions`, gives an undefined `wireApi`
  // here.
  const webSearch = resolveNativeWebSearch({ wireApi: WIRE_APIS[apiStyle], modelWebSearch });
  const headers = normalizeProviderHeaders(row.headers);
  // The order of the spreads matters: `supportsVision` comes after `capabilities` and so replaces
  // a value of that name in them. Empty headers and a web search that is not `on` are left out
  // rather than sent as empty or false.
  return {
    id,
    name,
    vendorKey,
    baseUrl: endpoint.baseUrl,
    authKind,
    apiStyle,
    modelId,
    apiKey,
    ...(Object.keys(headers).length > 0 && { headers }),
    ...capabilities,
    supportsVision: visionFromModelConfig(modelConfig),
    ...(webSearch === 'on' && { webSearch: true }),
    modelConfig,
  };
}

/** The providers that this edition may use. Fails when another one is asked for by its id. */
async function listUsable(host: HostClient, requestedId: string | undefined) {
  const { providers } = await host.call('providers.list', { includeDisabled: false });
  const requested = providers.find(({ id }) => id === requestedId);
  // An id that is simply unknown passes, so that a session whose provider was removed can fall
  // back to another. The id of a plugin's agent may not fall back that way: it is checked even
  // when no row was found.
  if (requested || requestedId?.startsWith('extension-agent:')) assertTessaryProvider(requested);
  return providers.filter(isTessaryProvider);
}

/** Finds the model for a session, with its key; what is missing is said by the code of the failure. */
export function createChatModelResolver({
  backends,
  catalog,
  effectiveModel,
}: {
  backends: Backends;
  catalog: { ensureLoaded(): Promise<unknown> };
  effectiveModel: ProviderCatalogRuntime['effectiveModel'];
}): ResolveChatModel {
  return async (session, settings, overrides = {}) => {
    const host = backends.host();
    await catalog.ensureLoaded();

    const requestedId = overrides.providerId ?? session.providerId;
    const rows = await listUsable(host, requestedId);
    const row = selectPlatformChatProvider(rows, requestedId, settings);
    if (!row) throw new CodedError('MODEL_NOT_CONFIGURED', 'No provider configured');
    // Asked only once the provider is settled, so no other provider's key is fetched here. An
    // empty key counts as a missing one.
    const { value: apiKey } = await host.call('providers.getSecret', { id: row.id });
    if (!apiKey) throw new CodedError('PROVIDER_SECRET_MISSING', 'Provider API key missing');

    // The session's choices are those of its own provider.
    const own = row.id === session.providerId ? session : {};
    // With a session of provider `a`, model `tessary-mini`, and an override to provider `b`, `own`
    // is empty: the model is then chosen afresh for `b`.
    const requestedModelId = overrides.modelId ?? own.modelId;
    const modelId = selectPlatformChatModel(row, requestedId, requestedModelId, settings);
    if (!modelId) {
      throw new CodedError('MODEL_NOT_CONFIGURED', 'No model selected for provider');
    }
    const imageModels = imageGenerationBindings(
      settings.imageGenerationModels,
      settings.imageGeneration,
    );
    // Checked after the choice, so a model that came from the defaults is refused as well, and no
    // other is tried in its place.
    if (isImageGenerationModel(imageModels, row.id, modelId)) {
      throw new CodedError(
        'MODEL_NOT_CONFIGURED',
        'The image model or video model cannot be used for conversation; select a chat model',
      );
    }

    const model = effectiveModel(row, modelId);
    // The model's default counts only when neither the override nor the session names a level.
    // Whatever wins is still clamped below to what the model can do.
    const level =
      overrides.thinkingLevel ?? own.thinkingLevel ?? model.binding?.defaultThinkingLevel;
    return {
      provider: launchProvider(row, modelId, apiKey, model),
      thinkingLevel: clampThinkingLevel(model.capabilities, normalizeThinkingLevel(level)),
      rows,
    };
  };
}
