/*
 * Tests a saved provider by asking its endpoint for the list of models, and judges by the status
 * alone. The provider and its key are looked up first, and if either is missing the result is
 * 'skipped' and no request goes out.
 */
import type { HostClient } from '#shared/host';
import type { ProviderTestResult } from '#shared/ipc';
import { modelFailure } from '#shared/model-requests';
import { assertTessaryProvider } from '#shared/models';
import { requestModels } from './endpoint.ts';

const TIMEOUT_MS = 8000;

/** The refusals that a user can do something about. */
const CODES: Record<number, string> = {
  401: 'PROVIDER_UNAUTHORIZED',
  403: 'PROVIDER_UNAUTHORIZED',
  429: 'PROVIDER_RATE_LIMITED',
};

/** Asks the saved endpoint with the saved key. What is missing is said without asking. */
export async function testProvider(host: HostClient, id: string): Promise<ProviderTestResult> {
  const skipped = (errorCode: string, message: string): ProviderTestResult => ({
    ok: false,
    network: 'skipped',
    errorCode,
    message,
  });
  const { provider } = await host.call('providers.get', { id });
  if (!provider) return skipped('NOT_FOUND', 'Provider not found');
  assertTessaryProvider(provider);
  const { value: apiKey } = await host.call('providers.getSecret', { id });
  if (!apiKey) return skipped('PROVIDER_SECRET_MISSING', 'Provider API key missing');
  try {
    const response = await requestModels({ ...provider, apiKey }, TIMEOUT_MS);
    // Only the status matters, so the body is dropped unread to let go of the connection.
    await response.body?.cancel();
    const { ok, status } = response;
    if (ok) return { ok, network: 'ok', status };
    // A status that is not in `CODES`, such as 500, leaves `errorCode` undefined. Redirects end up
    // here too, because `requestModels` does not follow them.
    return { ok, network: 'failed', status, errorCode: CODES[status] };
  } catch (error) {
    const { errorCode: code, message } = modelFailure(error, { ...provider, apiKey }, false);
    // Apart from a proxy's refusal, each thrown failure is reported under the one code 'TIMEOUT';
    // the message carries the details.
    const errorCode = code === 'PROXY_UNAUTHORIZED' ? code : 'TIMEOUT';
    return { ok: false, network: 'failed', errorCode, message };
  }
}
