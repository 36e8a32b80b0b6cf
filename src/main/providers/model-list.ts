/*
 * Builds the function that answers a request for a provider's models. A request for the cache on a
 * saved provider is answered from the host's stored list. Any other request goes to the endpoint,
 * and for a saved provider the result is stored. When that fails, the answer comes from the
 * catalogue, and failing that from the one model that is configured, with the reason beside it.
 * Each list passes through `decorate` on its way out, and `source` tells the page where it came
 * from.
 */
import { messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { ModelListRequest, ModelListResult } from '#shared/ipc';
import { ModelFailure } from '#shared/model-requests';
import {
  assertTessaryProvider,
  effectiveContextWindow,
  findProviderModel,
  type ModelBinding,
  type ModelInfo,
  modelIdsEqual,
  normalizeApiStyle,
  type ProviderRow,
  TESSARY_BASE_URL,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { record, trimmed } from '#shared/values';
import type { CatalogVendor, ModelsDevCatalog } from './catalog.ts';
import { discoverModels } from './endpoint.ts';
import { withoutUndefined } from './members.ts';

const DISCOVERY_TIMEOUT_MS = 15_000;

export interface ModelListOptions {
  catalog: Pick<ModelsDevCatalog, 'ensureLoaded' | 'find' | 'modelsOf'>;
  discover?: typeof discoverModels;
}

/**
 * Stored lists come back as unknown values. Entries without a usable `modelId` are dropped,
 * because the merging and the look-ups further down go by that id.
 */
const readStored = (values: unknown[]) =>
  values.filter((value): value is ModelInfo => trimmed(record(value)?.modelId) !== undefined);

/** The status tells more than the words of some services. */
function describe(failure: unknown): string {
  // With status 401, "Unknown key" becomes "Unknown key (401)", while a message that holds the
  // number already, such as "HTTP 500", stays as it is.
  const status = failure instanceof ModelFailure ? failure.data.providerStatus : undefined;
  const message = messageOf(failure);
  return status && !message.includes(String(status)) ? `${message} (${status})` : message;
}

const fromBinding = ({ id }: ModelBinding): ModelInfo => ({ modelId: id, source: 'user' });

/** Lists the models of a provider, from the best source that answers. */
export function createModelList({ catalog, discover = discoverModels }: ModelListOptions) {
  /** Puts to each model what the catalogue and the user know of it. */
  function decorate(models: ModelInfo[], provider: CatalogVendor, row?: ProviderRow): ModelInfo[] {
    return models.map((model) => {
      const published = catalog.find(model.modelId, provider);
      const binding = row && findProviderModel(row, model.modelId);
      // The endpoint's own facts win over the catalogue's. This needs entries free of undefined
      // members, since a spread undefined would cover a published value.
      const known = { ...published, ...model };
      return withoutUndefined({
        ...known,
        displayName: model.displayName ?? published?.displayName ?? model.modelId,
        contextWindow: effectiveContextWindow(
          known.contextWindow,
          binding?.contextWindow,
          binding?.contextWindowSource,
        ),
        maxTokens: effectiveContextWindow(
          known.maxTokens,
          binding?.maxTokens,
          binding?.maxTokensSource,
        ),
      });
    });
  }

  // Gives one model at most: the first that is set up, or else the default one. Without a row, or
  // with neither of the two, the list is empty.
  const configured = (row: ProviderRow | undefined): ModelInfo[] => {
    const modelId = row?.models[0]?.id ?? row?.defaultModelId;
    return modelId ? [{ modelId, source: 'user' }] : [];
  };

  async function storedModels(host: HostClient, row: ProviderRow): Promise<ModelListResult> {
    const { models } = await host.call('providers.getCachedModels', { id: row.id });
    const stored = readStored(models);
    // Models that the user has set up but the stored list lacks are appended, so that they can
    // still be chosen.
    const missing = row.models
      .filter(({ id }) => !stored.some(({ modelId }) => modelIdsEqual(modelId, id)))
      .map(fromBinding);
    const known = [...stored, ...missing];
    // An empty store still counts as 'cache' when the row has models of its own. The fallback is
    // reached only when both are empty, and can then name just the default model.
    if (known.length > 0) return { models: decorate(known, row, row), source: 'cache' };
    return { models: decorate(configured(row), row, row), source: 'fallback' };
  }

  /** Fails for a provider that is unknown, or another than the service. */
  return async (host: HostClient, request: ModelListRequest): Promise<ModelListResult> => {
    // Comes before every look-up, since `find` and `modelsOf` are called below without waiting for
    // a load.
    await catalog.ensureLoaded();
    const providerId = trimmed(request.providerId);
    const row = providerId
      ? (await host.call('providers.get', { id: providerId })).provider
      : undefined;
    // An id that finds nothing is an error, whereas no id at all is allowed: the request then
    // describes an endpoint that is not saved yet.
    if (providerId && !row) throw new Error('Platform provider not found');
    if (row) assertTessaryProvider(row);
    if (row && request.source === 'cache') return storedModels(host, row);

    const provider = {
      vendorKey: TESSARY_VENDOR_KEY,
      authKind: 'api_key',
      baseUrl: trimmed(request.baseUrl) ?? row?.baseUrl ?? TESSARY_BASE_URL,
      apiStyle: normalizeApiStyle(request.apiStyle ?? row?.apiStyle),
      headers: request.headers ?? row?.headers,
    };
    // A saved key must not follow an address that a page has named.
    assertTessaryProvider(provider);
    // A key in the request wins, and the host is asked for the saved one only if there is none.
    // This must stay after the check of the address above.
    const apiKey =
      trimmed(request.apiKey) ??
      (row && (await host.call('providers.getSecret', { id: row.id })).value) ??
      '';
    try {
      const found = await discover({ ...provider, apiKey }, DISCOVERY_TIMEOUT_MS);
      // Saved only after a successful answer, so a failure leaves the earlier list in place. The
      // models are stored undecorated, and later reads apply the catalogue and the user's settings
      // as they are then.
      if (row) await host.call('providers.setCachedModels', { id: row.id, models: found });
      return { models: decorate(found, provider, row), source: 'remote' };
    } catch (failure) {
      const error = describe(failure);
      const published = catalog.modelsOf(provider);
      if (published.length > 0) {
        return { models: decorate(published, provider, row), source: 'catalog', error };
      }
      return { models: decorate(configured(row), provider, row), source: 'fallback', error };
    }
  };
}
