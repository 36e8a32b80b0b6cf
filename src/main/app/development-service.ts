import { readFile } from 'node:fs/promises';
import type { HostProcess } from '#main/children';
import { record } from '#shared/values';

const VENDOR_KEY = 'tessary';

export interface DevelopmentService {
  url: string;
  keyFile: string;
}

/** The service that `npm start` runs on this machine; nothing in an installed build. */
export function developmentService(env: NodeJS.ProcessEnv): DevelopmentService | undefined {
  const { TESSARY_SERVICE_URL: url, TESSARY_SERVICE_KEY_FILE: keyFile } = env;
  return url && keyFile ? { url, keyFile } : undefined;
}

async function modelIds(url: string, key: string): Promise<string[]> {
  const answer = await fetch(`${url}/v1/models`, { headers: { authorization: `Bearer ${key}` } });
  const list = record(await answer.json())?.data;
  return Array.isArray(list) ? list.flatMap((item) => String(record(item)?.id ?? '') || []) : [];
}

/**
 * Sets up the service's provider, so that a new user can talk to the agent at once. The service
 * takes another port with every start, so the address of an existing one is kept true.
 */
export async function provideDevelopmentService(
  host: HostProcess,
  { url, keyFile }: DevelopmentService,
): Promise<void> {
  const baseUrl = `${url}/v1`;
  const { providers } = await host.call('providers.list', { includeDisabled: true });
  const known = providers.find(({ vendorKey }) => vendorKey === VENDOR_KEY);
  if (known) {
    if (known.baseUrl !== baseUrl) await host.call('providers.update', { id: known.id, baseUrl });
    return;
  }
  const secretValue = (await readFile(keyFile, 'utf8')).trim();
  const models = (await modelIds(url, secretValue)).map((id) => ({ id }));
  const { provider } = await host.call('providers.create', {
    name: 'Tessary',
    vendorKey: VENDOR_KEY,
    type: 'openai_compatible',
    protocol: 'openai_compatible',
    baseUrl,
    authKind: 'api_key_and_base_url',
    apiStyle: 'chat_completions',
    models,
    defaultModelId: models[0]?.id,
    secretValue,
  });
  await host.call('settings.set', {
    defaultProviderId: provider.id,
    defaultModelId: provider.defaultModelId,
  });
}
