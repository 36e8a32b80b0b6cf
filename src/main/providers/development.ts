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
  const discover = (apiKey: string) =>
    discoverModels({ baseUrl: TESSARY_BASE_URL, apiKey }, DISCOVERY_TIMEOUT_MS);

  // From the first sign-in on, keys come from the account, and nobody gets one without it.
  const { has: hasAccount } = await host.call('secrets.has', { secretRef: ACCOUNT_SECRET_REF });
  const { providers } = await host.call('providers.list', { includeDisabled: true });
  const known = providers.filter(({ vendorKey }) => vendorKey === TESSARY_VENDOR_KEY);
  const isKnownKey = async (id: string) => {
    const { value } = await host.call('providers.getSecret', { id });
    try {
      await discover(value ?? '');
      return true;
    } catch (error) {
      if (error instanceof ModelFailure && error.errorCode === 'PROVIDER_UNAUTHORIZED')
        return false;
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
  if (known.length > 0 || hasAccount) return;

  const models = (await discover(fileKey)).map(bindingOf);
  const { provider } = await host.call('providers.create', {
    ...TESSARY_PROVIDER,
    name: TESSARY_NAME,
    models: platformMediaModelBindings(models),
    defaultModelId: models[0]?.id,
    secretValue: fileKey,
  });
  const { defaultProviderId } = await host.call('settings.get');
  if (defaultProviderId) return;
  await host.call('settings.set', {
    defaultProviderId: provider.id,
    defaultModelId: provider.defaultModelId,
  });
}
