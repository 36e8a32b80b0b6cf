/*
 * Settles which models subagents can run on. Before a turn, the models pinned by definitions and
 * those offered by enabled providers go into one map of launch descriptions, under keys of the
 * form provider/model. During a turn, the resolver at the end takes such a key apart again and
 * builds the description from rows and a secret asked for at that moment.
 */
import type { SubagentModelResolver } from '#main/children';
import type { Backends } from '#main/core';
import {
  findSubagentProviderSource,
  resolveSubagentProviders,
  subagentProviderLookupError,
} from '#main/prompts';
import type { ProviderCatalogRuntime } from '#main/providers';
import type { HostClient } from '#shared/host';
import { findProviderModel, type ProviderRow, platformMediaKind } from '#shared/models';
import type { SidecarParams, SubagentDefinition } from '#shared/sidecar';
import { trimmed } from '#shared/values';
import { launchProvider } from './chat-model.ts';

export interface SubagentModelOptions {
  host: HostClient;
  rows: readonly ProviderRow[];
  definitions: readonly SubagentDefinition[];
  effectiveModel: ProviderCatalogRuntime['effectiveModel'];
}

/** How users and models name a provider: by its vendor or name where that says which one is meant. */
function providerKey(row: ProviderRow, rows: readonly ProviderRow[]): string {
  // The alias counts only if looking it up leads back to this very row. When two rows share a
  // vendor key, at most one of them goes by it, and the other goes by its id. The comparison is by
  // identity, so the row must come from the same list.
  const alias = trimmed(row.vendorKey) ?? row.name;
  return findSubagentProviderSource(alias, rows) === row ? alias : row.id;
}

/** The models that subagents are pinned to, and those that the agent may choose for them. */
export async function resolveSubagentModels({
  host,
  rows,
  definitions,
  effectiveModel,
}: SubagentModelOptions): Promise<
  Pick<SidecarParams, 'subagentProviders' | 'subagentModelKeys'> & { diagnostics: string[] }
> {
  // Holds promises rather than values, so that requests for the same provider share one call even
  // while it is running. A failed call becomes null and stays so for this run: that provider has
  // no key, but the others still resolve.
  const secrets = new Map<string, Promise<string | null>>();
  const getSecret = (id: string) => {
    const secret =
      secrets.get(id) ??
      host.call('providers.getSecret', { id }).then(
        ({ value }) => value,
        () => null,
      );
    secrets.set(id, secret);
    return secret;
  };
  const describeProvider = (row: ProviderRow, modelId: string, apiKey: string) =>
    launchProvider(row, modelId, apiKey, effectiveModel(row, modelId));

  // The pinned models come first, as the loop below adds to the same map and reuses what it finds
  // there.
  const { providers, diagnostics } = await resolveSubagentProviders({
    definitions,
    providers: rows,
    getSecret,
    describeProvider,
  });
  const subagentModelKeys: string[] = [];
  for (const row of rows.filter(({ enabled }) => enabled)) {
    const offered = row.models.filter(
      ({ id, availableForSubagents }) => availableForSubagents && !platformMediaKind(id),
    );
    for (const { id: modelId } of offered) {
      const usual = `${providerKey(row, rows)}/${modelId}`;
      // If the entry under "v/m" belongs to the provider r1, the same model of r2 is listed as
      // "r2/m" instead of passing for that of r1.
      const isTaken = providers[usual] && providers[usual].id !== row.id;
      const key = isTaken ? `${row.id}/${modelId}` : usual;
      // An entry that is already there needs no secret. Without a secret no entry is made, and the
      // key is not listed: each listed key has its description in the map.
      const apiKey = providers[key] ? undefined : await getSecret(row.id);
      if (apiKey) providers[key] = describeProvider(row, modelId, apiKey);
      if (providers[key]) subagentModelKeys.push(key);
    }
  }
  return { subagentProviders: providers, subagentModelKeys, diagnostics };
}

/** Finds the model that the agent has chosen for a subagent while the turn runs. */
export function createSubagentModelResolver({
  backends,
  providers: { listRuntimeProviders, effectiveModel },
}: {
  backends: Backends;
  providers: Pick<ProviderCatalogRuntime, 'listRuntimeProviders' | 'effectiveModel'>;
}): SubagentModelResolver {
  return async (key) => {
    const slash = key.indexOf('/');
    const [alias, modelId] = [key.slice(0, slash), key.slice(slash + 1)];
    // A key without a slash gives -1 and "/m" gives 0; neither has an alias to look up.
    if (slash <= 0) throw new Error('invalid model key');
    if (!modelId) throw new Error('empty model id');
    const rows = await listRuntimeProviders();
    const row = findSubagentProviderSource(alias, rows);
    if (!row) throw new Error(subagentProviderLookupError(alias, rows));
    // A model that the provider does not have ends here too, with the same message as one that is
    // not enabled.
    if (!findProviderModel(row, modelId)?.availableForSubagents) {
      throw new Error(`model "${modelId}" on provider "${row.name}" is not enabled for delegation`);
    }
    const secret = await backends.getHost()?.call('providers.getSecret', { id: row.id });
    if (!secret?.value) throw new Error(`provider "${row.name}" has no API key`);
    return launchProvider(row, modelId, secret.value, effectiveModel(row, modelId));
  };
}
