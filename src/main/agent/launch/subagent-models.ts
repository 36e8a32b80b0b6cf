import { findSubagentProviderSource, resolveSubagentProviders } from '#main/prompts';
import type { ProviderCatalogRuntime } from '#main/providers';
import type { HostClient } from '#shared/host';
import { type ProviderRow, platformMediaKind } from '#shared/models';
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
  const alias = trimmed(row.vendorKey) ?? row.name;
  return findSubagentProviderSource(alias, rows) === row ? alias : row.id;
}

/** The models that helper agents are pinned to, and those that the agent may choose for them. */
export async function resolveSubagentModels({
  host,
  rows,
  definitions,
  effectiveModel,
}: SubagentModelOptions): Promise<
  Pick<SidecarParams, 'subagentProviders' | 'subagentModelKeys'> & { diagnostics: string[] }
> {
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
      const isTaken = providers[usual] && providers[usual].id !== row.id;
      const key = isTaken ? `${row.id}/${modelId}` : usual;
      const apiKey = providers[key] ? undefined : await getSecret(row.id);
      if (apiKey) providers[key] = describeProvider(row, modelId, apiKey);
      if (providers[key]) subagentModelKeys.push(key);
    }
  }
  return { subagentProviders: providers, subagentModelKeys, diagnostics };
}
