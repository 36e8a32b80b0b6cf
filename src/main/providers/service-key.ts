import { readFile } from 'node:fs/promises';
import { ACCOUNT_SECRET_REF } from '#shared/account';
import type { HostClient } from '#shared/host';
import { ModelFailure } from '#shared/model-requests';
import {
  bindingForCatalogModel,
  type ModelInfo,
  platformMediaModelBindings,
  TESSARY_BASE_URL,
  TESSARY_NAME,
  TESSARY_PROVIDER,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { discoverModels } from './endpoint.ts';

const DISCOVERY_TIMEOUT_MS = 5000;

const bindingOf = (model: ModelInfo) => ({
  ...bindingForCatalogModel(model),
  supportsImages: model.modalities?.input?.includes('image') ?? null,
});

const discover = (apiKey: string) =>
  discoverModels({ baseUrl: TESSARY_BASE_URL, apiKey }, DISCOVERY_TIMEOUT_MS);

const tessaryProviders = async (host: HostClient) => {
  const { providers } = await host.call('providers.list', { includeDisabled: true });
  return providers.filter(({ vendorKey }) => vendorKey === TESSARY_VENDOR_KEY);
};

/**
 * Has the service work with a key that nobody has signed in for. Fails with
 * "PROVIDER_UNAUTHORIZED" for one that the service refuses, and then changes nothing.
 */
export async function provideServiceKey(host: HostClient, secretValue: string): Promise<void> {
  const models = (await discover(secretValue)).map(bindingOf);
  const known = await tessaryProviders(host);
  for (const { id } of known) {
    await host.call('providers.update', { id, baseUrl: TESSARY_BASE_URL, secretValue });
  }
  if (known.length > 0) return;
  const { provider } = await host.call('providers.create', {
    ...TESSARY_PROVIDER,
    name: TESSARY_NAME,
    models: platformMediaModelBindings(models),
    defaultModelId: models[0]?.id,
    secretValue,
  });
  const { defaultProviderId } = await host.call('settings.get');
  if (defaultProviderId) return;
  await host.call('settings.set', {
    defaultProviderId: provider.id,
    defaultModelId: provider.defaultModelId,
  });
}

/** Whether there is a key, wherever it came from. */
export const hasServiceKey = async (host: HostClient): Promise<boolean> =>
  (await tessaryProviders(host)).some(({ hasSecret }) => hasSecret);

/**
 * Sets up the service that runs on a developer's machine, so that a new user can talk to the agent
 * at once. It may take another port with every start, and have got another key. Does nothing in an
 * installed build.
 */
export async function provideDevelopmentService(
  host: HostClient,
  { TESSARY_SERVICE_KEY_FILE: keyFile }: NodeJS.ProcessEnv,
): Promise<void> {
  if (!keyFile) return;
  const fileKey = (await readFile(keyFile, 'utf8')).trim();

  // From the first sign-in on, keys come from the account, and nobody gets one without it.
  const { has: hasAccount } = await host.call('secrets.has', { secretRef: ACCOUNT_SECRET_REF });
  const known = await tessaryProviders(host);
  const isKnownKey = async (id: string) => {
    const { value } = await host.call('providers.getSecret', { id });
    try {
      await discover(value ?? '');
      return true;
    } catch (error) {
      if (error instanceof ModelFailure && error.errorCode === 'PROVIDER_UNAUTHORIZED') {
        return false;
      }
      throw error;
    }
  };
  for (const { id } of known) {
    const needsKey = !hasAccount && !(await isKnownKey(id));
    // Which models it has is the user's choice.
    await host.call('providers.update', {
      id,
      baseUrl: TESSARY_BASE_URL,
      ...(needsKey && { secretValue: fileKey }),
    });
  }
  if (known.length === 0 && !hasAccount) await provideServiceKey(host, fileKey);
}
