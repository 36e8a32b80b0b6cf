/*
 * Turns a key of the form alias/model into the launch description of that model, for a choice made
 * while a turn runs. Each call asks for the provider rows and then the secret, and throws at the
 * first check that fails.
 */
import type { SubagentModelResolver } from '#main/children';
import type { Backends } from '#main/core';
import { findSubagentProviderSource, subagentProviderLookupError } from '#main/prompts';
import type { ProviderCatalogRuntime } from '#main/providers';
import { findProviderModel } from '#shared/models';
import { launchProvider } from './chat-model.ts';

/** Finds the model that the agent has chosen for a helper while the turn runs. */
export function createSubagentModelResolver({
  backends,
  providers: { listRuntimeProviders, effectiveModel },
}: {
  backends: Backends;
  providers: Pick<ProviderCatalogRuntime, 'listRuntimeProviders' | 'effectiveModel'>;
}): SubagentModelResolver {
  return async (key) => {
    // Only the first slash splits, so a model id may hold more of them: "v/a/b" gives the alias
    // "v" and the model "a/b".
    const slash = key.indexOf('/');
    const [alias, modelId] = [key.slice(0, slash), key.slice(slash + 1)];
    if (slash <= 0) throw new Error('invalid model key');
    if (!modelId) throw new Error('empty model id');
    const rows = await listRuntimeProviders();
    const row = findSubagentProviderSource(alias, rows);
    if (!row) throw new Error(subagentProviderLookupError(alias, rows));
    if (!findProviderModel(row, modelId)?.availableForSubagents) {
      throw new Error(`model "${modelId}" on provider "${row.name}" is not enabled for delegation`);
    }
    // Without a host the secret is undefined, which ends in the same error as an empty key.
    const secret = await backends.getHost()?.call('providers.getSecret', { id: row.id });
    if (!secret?.value) throw new Error(`provider "${row.name}" has no API key`);
    return launchProvider(row, modelId, secret.value, effectiveModel(row, modelId));
  };
}
