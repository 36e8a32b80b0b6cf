/*
 * Reads the cached models of all given providers side by side and gathers them by provider id; a
 * failed read counts as an empty list.
 */
import { api } from '#renderer/foundation';
import type { ProviderRow } from '#shared/models';
import type { AppState } from '../state.ts';

/** The models that are known of each provider, without asking its endpoint. */
export async function readKnownModels(
  providers: readonly ProviderRow[],
): Promise<AppState['providerModels']> {
  const lists = await Promise.all(
    providers.map(async ({ id }) => {
      const answer = await api
        .listProviderModels({ providerId: id, source: 'cache' })
        .catch(() => undefined);
      return [id, answer?.models ?? []] as const;
    }),
  );
  // A provider without models gets no key, so readers must expect `undefined` for it.
  return Object.fromEntries(lists.filter(([, models]) => models.length > 0));
}
