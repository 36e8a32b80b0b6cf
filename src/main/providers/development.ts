import { readFile } from 'node:fs/promises';
import { ACCOUNT_SECRET_REF } from '#shared/account';
import type { HostClient } from '#shared/host';
import { ModelFailure } from '#shared/model-requests';
import {
  bindingForCatalogModel,
  findProviderModel,
  type ModelInfo,
  platformMediaModelBindings,
  TESSARY_BASE_URL,
  TESSARY_NAME,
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
 * at once. It takes another port with every start, and may have got another key or more models.
 * Does nothing in an installed build.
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
  for (const row of known) {
    const { id, models: configured } = row;
    const { value: storedKey } = await host.call('providers.getSecret', { id });
    const isRefused = (error: unknown) =>
      error instanceof ModelFailure && error.errorCode === 'PROVIDER_UNAUTHORIZED';
    const found = await discover(storedKey ?? '').catch((error) => {
      if (isRefused(error)) return undefined;
      throw error;
    });
    const needsKey = !found && !hasAccount;
    const models = (found ?? (needsKey ? await discover(fileKey) : []))
      .filter(({ modelId }) => !findProviderModel(row, modelId))
      .map(bindingOf);
    await host.call('providers.update', {
      id,
      baseUrl: TESSARY_BASE_URL,
      ...(models.length > 0 && { models: platformMediaModelBindings([...configured, ...models]) }),
      ...(needsKey && { secretValue: fileKey }),
    });
  }
  if (known.length > 0 || hasAccount) return;

  const models = (await discover(fileKey)).map(bindingOf);
  const { provider } = await host.call('providers.create', {
    name: TESSARY_NAME,
    vendorKey: TESSARY_VENDOR_KEY,
    type: 'openai_compatible',
    protocol: 'openai_compatible',
    baseUrl: TESSARY_BASE_URL,
    authKind: 'api_key_and_base_url',
    apiStyle: 'responses',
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
