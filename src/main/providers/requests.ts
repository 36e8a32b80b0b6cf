/*
 * Connects the page's requests about providers, models and secrets to the host, the catalogue and
 * the endpoint. Handlers that create, change or use a provider first check that it is the
 * service's own, and only then write or read a key. Rows that go back to the page are enriched
 * with what their models can do, which needs a loaded catalogue. Errors are thrown to the caller
 * rather than turned into results.
 */
import type { Backends, IpcRegistrar } from '#main/core';
import type { Logger } from '#main/log';
import { assertTessaryProvider, platformMediaModelBindings } from '#shared/models';
import { trimmed } from '#shared/values';
import type { ModelsDevCatalog } from './catalog.ts';
import { createModelList } from './model-list.ts';
import { testProvider } from './probe.ts';
import type { ProviderCatalogRuntime } from './runtime.ts';
import { readTokenUsage } from './token-usage.ts';
import type { VendorOAuth } from './vendor-accounts.ts';

export interface ProviderIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  modelsDevCatalog: ModelsDevCatalog;
  vendorOAuth: VendorOAuth;
  logger: Pick<Logger, 'app'>;
  providers: Pick<
    ProviderCatalogRuntime,
    'enrichProvider' | 'enrichProviderList' | 'listRuntimeProviders'
  >;
}

/** Registers the requests about providers, their keys and their models. */
export function registerProviderIpc(options: ProviderIpcOptions): void {
  const {
    registrar,
    backends,
    modelsDevCatalog: catalog,
    vendorOAuth,
    logger,
    providers,
  } = options;
  const { enrichProvider } = providers;
  const listModels = createModelList({ catalog });

  // `host()` is called anew for each request, so no handler keeps a host from the time of
  // registration.
  const { host } = backends;
  const find = async (id: string) => (await host().call('providers.get', { id })).provider;

  // Disabled providers are included, so that the page can show them; `listRuntimeProviders` leaves
  // out those of other vendors.
  registrar.handle('providersList', async () => ({
    providers: providers.enrichProviderList(await providers.listRuntimeProviders(true)),
  }));
  registrar.handle('providersCreate', async (input) => {
    assertTessaryProvider(input);
    // `enrichProvider` is synchronous and reads the catalogue, so the load has to be finished
    // before it.
    await catalog.ensureLoaded();
    const models = platformMediaModelBindings(input.models);
    const { provider } = await host().call('providers.create', { ...input, models });
    logger.app('provider', 'info', 'provider created', { data: { id: provider.id } });
    return { provider: enrichProvider(provider) };
  });
  registrar.handle('providersUpdate', async ({ id, ...change }) => {
    const stored = await find(id);
    if (!stored) throw new Error('Provider not found');
    assertTessaryProvider(stored);
    // Checked twice: the stored row, so that a foreign one can't be changed, and the merged row,
    // so that a change can't turn an own provider into a foreign one, for instance by a new
    // address.
    assertTessaryProvider({ ...stored, ...change });
    await catalog.ensureLoaded();
    // The bindings are worked out and sent with each update, even if only the name changes, so the
    // service's media models are there afterwards.
    const models = platformMediaModelBindings(change.models ?? stored.models);
    const { provider } = await host().call('providers.update', { ...change, id, models });
    return { provider: enrichProvider(provider) };
  });
  registrar.handle('providersDelete', (id) => host().call('providers.delete', { id }));
  registrar.handle('providersReorder', async ({ id, targetId, placement }) => {
    // Read straight from the host, with disabled and foreign rows, because the new order has to
    // name each stored row and not just those the page sees.
    const { providers: rows } = await host().call('providers.list', { includeDisabled: true });
    const ids = rows.map((row) => row.id).filter((other) => other !== id);
    const target = ids.indexOf(targetId);
    // If taking out `id` made the list no shorter, that provider does not exist. Since it is taken
    // out first, a provider can't be its own target either.
    if (target < 0 || ids.length === rows.length) throw new Error('Provider not found');
    // The index counts without the moved id. Moving c before a in a, b, c leaves a, b with the
    // target at 0, which gives c, a, b.
    ids.splice(placement === 'after' ? target + 1 : target, 0, id);
    await host().call('providers.reorder', { ids });
    return { providers: providers.enrichProviderList(await providers.listRuntimeProviders(true)) };
  });
  // The key is stored without the blanks around it, which pasting often adds, and the host gets a
  // string in each case.
  registrar.handle('providersSetSecret', ({ id, value }) =>
    host().call('providers.setSecret', { id, value: trimmed(value) ?? '' }),
  );

  registrar.handle('providersTest', (id) => testProvider(host(), id));

  registrar.handle('providersListModels', (request) => listModels(host(), request));
  registrar.handle('providersLookupModel', async ({ modelId, providerId, vendorKey, baseUrl }) => {
    await catalog.ensureLoaded();
    // Without a model id there is nothing to look up, which is an answer and not an error.
    if (!trimmed(modelId)) return { info: null };
    // An unknown provider is no error here, unlike in the handlers that change one. The look-up
    // then goes by what the request itself names, which also wins over the row.
    const row = providerId ? await find(providerId) : undefined;
    const vendor = {
      vendorKey: vendorKey ?? row?.vendorKey,
      baseUrl: baseUrl ?? row?.baseUrl,
    };
    return { info: catalog.find(modelId, vendor) ?? null };
  });
  registrar.handle('providersModelCatalogStatus', async () => {
    await catalog.ensureLoaded();
    return { status: catalog.status };
  });
  registrar.handle('providersRefreshModelCatalog', async () => {
    const refreshed = await catalog.refresh();
    // The status is read after the refresh, so it already shows the outcome.
    return { refreshed, status: catalog.status };
  });
  registrar.handle('platformTokenUsage', async (id) => {
    if (!trimmed(id)) throw new Error('Provider required');
    const row = await find(id);
    // Missing and disabled providers fail alike, and both before the key is read.
    if (!row?.enabled) throw new Error('Platform provider unavailable');
    assertTessaryProvider(row);
    const { value: apiKey } = await host().call('providers.getSecret', { id });
    if (!apiKey) throw new Error('Configure a platform API key first');
    // Only the key is handed on; the row's address plays no part in where the usage is asked for.
    return readTokenUsage(apiKey);
  });

  registrar.handle('providersOauthVendors', () => ({ vendors: [] }));
  registrar.handle('providersOauthStart', () => vendorOAuth.signIn());
  registrar.handle('providersOauthRespond', () => vendorOAuth.signIn());
  registrar.handle('providersOauthCancel', () => ({ ok: true }));
  registrar.handle('providersOauthDelete', () => vendorOAuth.signIn());

  // These pass through to the host as they are, with no trimming as in `providersSetSecret` and no
  // check of a provider.
  registrar.handle('secretsSet', (request) => host().call('secrets.set', request));
  registrar.handle('secretsDelete', (request) => host().call('secrets.delete', request));
  registrar.handle('secretsHas', (request) => host().call('secrets.has', request));
}
