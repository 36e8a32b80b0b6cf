import { homedir } from 'node:os';
import process from 'node:process';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { ImportCounts, ModelConfigImportCandidate } from '#shared/ipc';
import { type ProviderRow, platformMediaModelBindings } from '#shared/models';
import { LatestScan } from '../latest-scan.ts';
import {
  draftMatchesExisting,
  type ImportDraft,
  type KnownProvider,
  providerCreateInputFromDraft,
  publicModelConfigCandidate,
} from './drafts.ts';
import { type ModelConfigScanOptions, scanModelConfigs } from './scan.ts';

export interface ModelConfigImportOptions extends Partial<ModelConfigScanOptions> {
  logger: Pick<Logger, 'app'>;
}

/** Sets the service up as other coding tools have it. */
export function createModelConfigImport({
  logger,
  home = homedir(),
  env = process.env,
}: ModelConfigImportOptions) {
  const latest = new LatestScan<ImportDraft>('model config', 'provider', logger);

  /** The providers that are there already, with their secrets as far as they can be read. */
  async function readKnown(host: HostClient): Promise<KnownProvider[]> {
    const { providers } = await host.call('providers.list', { includeDisabled: true });
    return Promise.all(
      providers.map(async (provider) => {
        if (!provider.hasSecret) return provider;
        const secret = await host
          .call('providers.getSecret', { id: provider.id })
          .catch(() => undefined);
        return { ...provider, secretValue: secret?.value };
      }),
    );
  }

  /** Sets the default provider, unless the user has chosen one. */
  async function provideDefault(host: HostClient, provider: ProviderRow): Promise<void> {
    try {
      const { defaultProviderId } = await host.call('settings.get');
      if (defaultProviderId) return;
      const { id, defaultModelId, models } = provider;
      await host.call('settings.set', {
        defaultProviderId: id,
        defaultModelId: defaultModelId ?? models[0]?.id,
      });
    } catch (error) {
      const message = 'model config import default not set';
      logger.app('provider', 'warn', message, { data: messageOf(error) });
    }
  }

  return {
    /** Without host-core, nothing counts as known. */
    async scan(host?: HostClient | null): Promise<{ providers: ModelConfigImportCandidate[] }> {
      const drafts = latest.replace(await scanModelConfigs({ home, env }));
      const known = host ? await readKnown(host).catch(() => []) : [];
      return {
        providers: drafts.map((draft) => ({
          ...publicModelConfigCandidate(draft),
          ...(known.some((provider) => draftMatchesExisting(draft, provider)) && { isKnown: true }),
        })),
      };
    },

    async run(host: HostClient, selections: unknown): Promise<ImportCounts> {
      const known = await readKnown(host);
      let first: ProviderRow | undefined;
      const counts = await latest.run(selections, {
        async take(draft) {
          if (known.some((provider) => draftMatchesExisting(draft, provider))) return false;
          const { provider } = await host.call('providers.create', {
            ...providerCreateInputFromDraft(draft),
            models: platformMediaModelBindings(draft.models),
          });
          known.push(draft);
          first ??= provider;
          return true;
        },
        nameOf: ({ name }) => name,
      });
      if (first) await provideDefault(host, first);
      return counts;
    },
  };
}
