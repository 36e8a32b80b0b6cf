import { api } from '#renderer/foundation';
import type { ModelListResult } from '#shared/ipc';
import type { ModelInfo } from '#shared/models';
import { accountEpoch } from '../account/account.ts';
import { orNothing } from '../areas.ts';
import { coalesceRuns } from '../coalesce.ts';
import { keepKnown } from '../same-data.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';
import { unlessChanged } from '../unless-changed.ts';
import type { CatalogActions } from './catalog-actions.ts';
import { readKnownModels } from './known-models.ts';
import { createNotificationActions } from './notifications.ts';

export interface CatalogSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
}

export function createCatalogSlice({ store, runtime }: CatalogSliceOptions): CatalogActions {
  /** Rises with every reading of the providers, whose models are read anew after it. */
  let providerGeneration = 0;
  /** Providers whose models are as new as they get. */
  const refreshedProviderModels = new Set<string>();
  const providerModelLoads = new Map<string, Promise<void>>();

  /**
   * Makes a test whether an answer still counts: it does not after signing out, or once a newer
   * reading has begun.
   */
  const startReading = () => {
    const [epoch, started] = [accountEpoch(), providerGeneration];
    return () => accountEpoch() === epoch && providerGeneration === started;
  };

  const readModels = (providerId: string, source: 'cache' | 'refresh') =>
    api
      .listProviderModels({ providerId, source })
      .catch((): ModelListResult | undefined => undefined);

  const writeModels = (providerId: string, models: ModelInfo[]) =>
    store.set(({ providerModels }) => ({
      providerModels: { ...providerModels, [providerId]: models },
    }));

  const loadModels = async (providerId: string) => {
    const counts = startReading();
    const hasModels = () => Boolean(store.get().providerModels[providerId]?.length);
    if (!hasModels()) {
      const cached = await readModels(providerId, 'cache');
      if (!counts()) return;
      if (cached) writeModels(providerId, cached.models);
    }
    const latest = await readModels(providerId, 'refresh');
    if (!counts()) return;
    const isFresh = latest?.source === 'remote' || latest?.source === 'catalog';
    if (latest?.models.length && (isFresh || !hasModels())) writeModels(providerId, latest.models);
    refreshedProviderModels.add(providerId);
  };

  return {
    ...createNotificationActions(store, runtime),

    async refreshProviders() {
      providerGeneration += 1;
      refreshedProviderModels.clear();
      const counts = startReading();
      const before = store.get();
      const [{ providers }, settings, onboarding] = await Promise.all([
        api.listProviders(),
        api.getSettings(),
        api.getOnboarding(),
        // Sessions are shown as soon as they are read: the user may change one before the rest is
        // there.
        store.get().refreshSessions(),
      ]);
      // The composer shows names and levels of models, so these are read first.
      const providerModels = await readKnownModels(providers);
      if (!counts()) return;
      store.set((state) => ({
        providers,
        providerModels,
        ...unlessChanged({ settings, onboarding }, before, state),
      }));
    },

    async loadProviderModels(providerId) {
      const epoch = accountEpoch();
      // A load that a newer reading has overtaken is followed by another.
      while (accountEpoch() === epoch && !refreshedProviderModels.has(providerId)) {
        let load = providerModelLoads.get(providerId);
        const isOurs = !load;
        if (!load) {
          load = loadModels(providerId).finally(() => providerModelLoads.delete(providerId));
          providerModelLoads.set(providerId, load);
        }
        await load;
        if (isOurs) return;
      }
    },

    // A change that is told while a list is read may be missing there: it is read once more.
    refreshPlugins: coalesceRuns(async () => {
      const { plugins } = await orNothing(api.listPlugins(), { plugins: [] });
      store.set({ plugins });
    }),
    refreshPluginThemes: coalesceRuns(async () => {
      const next = await orNothing(api.listPluginThemes(), []);
      store.set(({ pluginThemes }) => ({ pluginThemes: keepKnown(next, pluginThemes) }));
    }),
    async refreshPluginViews() {
      store.set({ pluginViews: await api.listPluginViews().catch(() => []) });
    },
  };
}
