import { ask } from './ask.ts';
import type { McpOAuthMetadata } from './discovery.ts';
import type { McpOAuthToken, SignInClient } from './tokens.ts';

/** Known to services that register nobody. */
const FIXED_CLIENT = 'wexa-desktop';
/** Services that go by the standard let the port of such an address vary. */
const LOOPBACK_REDIRECT_PORTLESS = 'http://127.0.0.1/callback';

/** The port to which an earlier sign-in had the browser come back. */
export function preferredLoopbackPort(earlier: SignInClient | undefined): number | undefined {
  const ports = earlier?.redirectUris?.map(
    (uri) => /^http:\/\/127\.0\.0\.1:(\d+)\//.exec(uri)?.[1],
  );
  return Number(ports?.find(Boolean)) || undefined;
}

async function registerClient(endpoint: string, redirectUris: string[], signal: AbortSignal) {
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
  if (!answer.ok) throw new Error(`Dynamic client registration failed (HTTP ${answer.status})`);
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

/** The client of an earlier sign-in, where the service still takes it; else a new one. */
export async function chooseClient(
  { registrationEndpoint, tokenEndpoint }: McpOAuthMetadata,
  earlier: McpOAuthToken | undefined,
  redirectUri: string,
  signal: AbortSignal,
): Promise<SignInClient> {
  const known = earlier?.redirectUris ?? [];
  const isKnown = known.includes(LOOPBACK_REDIRECT_PORTLESS) || known.includes(redirectUri);
  // A registration's secret is for the service that gave it, whatever a server says of itself
  // later.
  const isSameService =
    earlier?.registrationEndpoint === registrationEndpoint &&
    earlier?.tokenEndpoint === tokenEndpoint;
  if (earlier && isKnown && isSameService) {
    const { clientId, clientSecret, redirectUris } = earlier;
    return { clientId, clientSecret, registrationEndpoint, redirectUris };
  }
  if (!registrationEndpoint) return { clientId: FIXED_CLIENT };
  return registerClient(
    registrationEndpoint,
    [LOOPBACK_REDIRECT_PORTLESS, redirectUri],
    signal,
  ).catch(() => {
    signal.throwIfAborted();
    return registerClient(registrationEndpoint, [redirectUri], signal);
  });
}
