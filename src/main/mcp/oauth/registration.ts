import { messageOf } from '#shared/errors';
import { ask, type Log, refusalOf } from './ask.ts';
import type { McpOAuthMetadata } from './discovery.ts';
import type { McpOAuthClient, McpOAuthToken } from './tokens.ts';

/** The client's id at services that register nobody. */
const FIXED_CLIENT = 'wexa-desktop';
/** Services that go by the standard let the port of such an address vary. */
const LOOPBACK_REDIRECT_PORTLESS = 'http://127.0.0.1/callback';

/** The port to which an earlier sign-in had the browser come back. */
export function preferredLoopbackPort(earlier: McpOAuthClient | undefined): number | undefined {
  const ports = earlier?.redirectUris?.map(
    (uri) => /^http:\/\/127\.0\.0\.1:(\d+)\//.exec(uri)?.[1],
  );
  return Number(ports?.find(Boolean)) || undefined;
}

interface Attempt {
  signal: AbortSignal;
  log: Log;
}

async function registerClient(
  endpoint: string,
  redirectUris: string[],
  { signal, log }: Attempt,
): Promise<McpOAuthClient> {
  const wishes = {
    client_name: 'Wexa-Desktop',
    redirect_uris: redirectUris,
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
  };
  const headers = { 'content-type': 'application/json', accept: 'application/json' };
  const answer = await ask(
    endpoint,
    { method: 'POST', headers, body: JSON.stringify(wishes) },
    signal,
  );
  if (!answer.ok) {
    log('warn', 'mcp oauth DCR failed', refusalOf(answer));
    throw new Error(`Dynamic client registration failed (HTTP ${answer.status})`);
  }
  const { client_id: clientId, client_secret: clientSecret } = answer.body ?? {};
  if (typeof clientId !== 'string' || !clientId) {
    throw new Error('Dynamic client registration response missing client_id');
  }
  return {
    clientId,
    ...(typeof clientSecret === 'string' && { clientSecret }),
    registrationEndpoint: endpoint,
    redirectUris,
  };
}

async function registerLoopbackClient(
  endpoint: string,
  exactRedirect: string,
  attempt: Attempt,
): Promise<McpOAuthClient> {
  const both = [LOOPBACK_REDIRECT_PORTLESS, exactRedirect];
  return registerClient(endpoint, both, attempt).catch((error) => {
    attempt.signal.throwIfAborted();
    attempt.log('info', 'mcp oauth portless DCR rejected, registering exact redirect', {
      message: messageOf(error),
    });
    return registerClient(endpoint, [exactRedirect], attempt);
  });
}

/**
 * Whether the service still takes the client of an earlier sign-in. A registration's secret is for the
 * service that gave it, whatever a server says of itself later.
 */
function canReuseDcrClient(
  { redirectUris = [], ...token }: McpOAuthToken,
  { registrationEndpoint, tokenEndpoint }: McpOAuthMetadata,
  exactRedirect: string,
): boolean {
  return (
    token.registrationEndpoint === registrationEndpoint &&
    token.tokenEndpoint === tokenEndpoint &&
    [LOOPBACK_REDIRECT_PORTLESS, exactRedirect].some((uri) => redirectUris.includes(uri))
  );
}

/** The client of an earlier sign-in, where the service still takes it; else a new one. */
export async function chooseClient(
  metadata: McpOAuthMetadata,
  earlier: McpOAuthToken | undefined,
  exactRedirect: string,
  attempt: Attempt,
): Promise<McpOAuthClient> {
  const { registrationEndpoint } = metadata;
  if (earlier && canReuseDcrClient(earlier, metadata, exactRedirect)) {
    const { clientId, clientSecret, redirectUris } = earlier;
    return { clientId, clientSecret, registrationEndpoint, redirectUris };
  }
  if (!registrationEndpoint) return { clientId: FIXED_CLIENT };
  return registerLoopbackClient(registrationEndpoint, exactRedirect, attempt);
}
