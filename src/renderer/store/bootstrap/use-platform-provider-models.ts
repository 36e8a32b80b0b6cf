/*
 * Asks the remote service for the current models of the providers that qualify and lays the
 * answers over the caller's list. The effect only fills local state; the result is put together at
 * each render, so it keeps the length and order of `providers`. A fetched row replaces its
 * provider only while both agree on the compared fields, so one that was edited since shows its
 * own row.
 */
import { useEffect, useState } from 'react';
import { isTessaryProvider, type ProviderRow } from '#shared/models';
import { refreshProviderModelsFromRemote } from './platform-models.ts';

interface RefreshedProviders {
  providers: readonly ProviderRow[];
  loading: boolean;
  failed: boolean;
}

const IDLE: RefreshedProviders = { providers: [], loading: false, failed: false };

const canBeRefreshed = (provider: ProviderRow) =>
  provider.enabled && provider.hasSecret && !provider.ownerPluginId && isTessaryProvider(provider);

const isUnchanged = (refreshed: ProviderRow, provider: ProviderRow) =>
  refreshed.id === provider.id &&
  refreshed.updatedAt === provider.updatedAt &&
  refreshed.baseUrl === provider.baseUrl &&
  refreshed.apiStyle === provider.apiStyle;

/** While `enabled`, the providers with the models that the service has now. Nothing is stored. */
export function usePlatformProviderModels(
  enabled: boolean,
  providers: readonly ProviderRow[],
): RefreshedProviders {
  const [latest, setLatest] = useState(IDLE);

  // `providers` is compared by identity: a caller that builds a new array at every render would
  // start the requests again after each state change.
  useEffect(() => {
    if (!enabled) return setLatest(IDLE);
    const wanted = providers.filter(canBeRefreshed);
    if (wanted.length === 0) return setLatest(IDLE);
    let isCurrent = true;
    setLatest({ providers: [], loading: true, failed: false });
    void Promise.allSettled(wanted.map(refreshProviderModelsFromRemote)).then((results) => {
      // The cleanup has run if the inputs changed or the component is gone; a late answer must not
      // overwrite newer state.
      if (!isCurrent) return;
      setLatest({
        providers: results.flatMap((result) => (result.status === 'fulfilled' ? result.value : [])),
        loading: false,
        failed: results.some(({ status }) => status === 'rejected'),
      });
    });
    return () => {
      isCurrent = false;
    };
  }, [enabled, providers]);

  return {
    ...latest,
    providers: providers.map(
      (provider) => latest.providers.find((row) => isUnchanged(row, provider)) ?? provider,
    ),
  };
}
