import { isUserSuppliedHostname } from '#shared/network';
import { type JsonRecord, trimmed, withoutEnd } from '#shared/values';
import { MCP_INITIALIZE_PARAMS } from '../client/transport.ts';
import { ask } from './ask.ts';

/** The place to sign in for a server. */
export interface McpOAuthMetadata {
  /** The resource that the token is for. */
  resource: string;
  authorizationEndpoint: string;
  tokenEndpoint: string;
  registrationEndpoint?: string;
  scopesSupported: string[];
}

const isLoopbackHostname = (host: string) =>
  /^(?:localhost|127(?:\.\d{1,3}){3}|\[::1\])$/i.test(host);

/** A name with a dot at its end is the same. */
const sameHostname = (left: string, right: string) =>
  withoutEnd(left, '.') === withoutEnd(right, '.');

/**
 * Throws for an address to which codes and tokens would go in the clear. The host that the user has
 * entered may be asked so where the settings allow it.
 */
export type AssertTlsProtectedUrl = (address: string, label: string, server: string) => void;

export const createAssertTlsProtectedUrl =
  (allowInsecureUserEndpointsEnabled: () => boolean): AssertTlsProtectedUrl =>
  (address, label, server) => {
    if (!URL.canParse(address)) throw new Error(`${label} is not a valid URL`);
    const { protocol, hostname, host } = new URL(address);
    if (protocol === 'https:') return;
    const refusal = `${label} must use HTTPS (got ${protocol}//${host})`;
    if (protocol !== 'http:') throw new Error(refusal);
    const isUsersOwn =
      allowInsecureUserEndpointsEnabled() &&
      isUserSuppliedHostname(hostname) &&
      sameHostname(hostname, new URL(server).hostname);
    if (isLoopbackHostname(hostname) || isUsersOwn) return;
    throw new Error(
      `${refusal}; use HTTPS or enable plaintext endpoints for hosts you entered yourself in settings`,
    );
  };

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

/** The address at which a server says who signs people in for it, if it names one. */
async function askServer(server: string, signal: AbortSignal): Promise<string | undefined> {
  const hello = {
    jsonrpc: '2.0',
    id: 'probe',
    method: 'initialize',
    params: MCP_INITIALIZE_PARAMS,
  };
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  };
  const answer = await ask(
    server,
    { method: 'POST', headers, body: JSON.stringify(hello) },
    signal,
  ).catch(() => undefined);
  signal.throwIfAborted();
  if (answer?.status !== 401) return undefined;
  const challenge = answer.headers.get('www-authenticate') ?? '';
  const [, quoted, plain] =
    /resource_metadata\s*=\s*(?:"([^"]*)"|([^\s,]+))/i.exec(challenge) ?? [];
  return quoted || plain;
}

async function firstDocument(
  addresses: string[],
  signal: AbortSignal,
): Promise<JsonRecord | undefined> {
  for (const address of addresses) {
    const answer = await ask(address, { headers: { accept: 'application/json' } }, signal).catch(
      () => undefined,
    );
    signal.throwIfAborted();
    if (answer?.ok && answer.body) return answer.body;
  }
  return undefined;
}

const pathOf = ({ pathname }: URL) => withoutEnd(pathname, '/');

/** Addresses of a server's own document about sign-in: for its path, then for all of its host. */
function resourceDocuments(server: string): string[] {
  const url = new URL(server);
  const forHost = `${url.origin}/.well-known/oauth-protected-resource`;
  return [...new Set([forHost + pathOf(url), forHost])];
}

/**
 * Addresses of the sign-in server's description. Several such servers may share a host, each with a
 * path.
 */
function authorityDocuments(authority: string): string[] {
  const url = new URL(authority);
  const path = pathOf(url);
  const forHost = `${url.origin}/.well-known`;
  return [
    ...new Set([
      `${forHost}/oauth-authorization-server${path}`,
      `${forHost}/openid-configuration${path}`,
      `${url.origin}${path}/.well-known/openid-configuration`,
      `${forHost}/oauth-authorization-server`,
      `${forHost}/openid-configuration`,
    ]),
  ];
}

/** A token for somebody else's service is not for this server to get. */
function assertOwnResource(resource: string, server: string): void {
  const own = new URL(server);
  const named = URL.canParse(resource) ? new URL(resource) : undefined;
  const isOwn = named?.origin === own.origin && `${pathOf(own)}/`.startsWith(`${pathOf(named)}/`);
  if (!isOwn) throw new Error(`${own.host} asks for a sign-in to another service: ${resource}`);
}

/** Asks the server, and whom it names, where one signs in. */
export async function discoverMetadata(
  server: string,
  assertTlsProtectedUrl: AssertTlsProtectedUrl,
  signal: AbortSignal,
): Promise<McpOAuthMetadata> {
  const named = await askServer(server, signal);
  if (named) assertTlsProtectedUrl(named, 'resource_metadata', server);
  const documents = [...(named ? [named] : []), ...resourceDocuments(server)];
  const about = await firstDocument(documents, signal);
  const resource = trimmed(about?.resource) ?? server;
  assertOwnResource(resource, server);

  const [authority = new URL(server).origin] = textsOf(about?.authorization_servers);
  assertTlsProtectedUrl(authority, 'authorization_server', server);
  const found = await firstDocument(authorityDocuments(authority), signal);
  const authorizationEndpoint = trimmed(found?.authorization_endpoint);
  const tokenEndpoint = trimmed(found?.token_endpoint);
  const registrationEndpoint = trimmed(found?.registration_endpoint);
  if (!authorizationEndpoint || !tokenEndpoint) {
    const { origin, pathname } = new URL(server);
    throw new Error(
      `MCP OAuth metadata discovery failed: authorization_endpoint or token_endpoint missing for ${origin}${pathname}`,
    );
  }
  assertTlsProtectedUrl(authorizationEndpoint, 'authorization_endpoint', server);
  assertTlsProtectedUrl(tokenEndpoint, 'token_endpoint', server);
  if (registrationEndpoint) {
    assertTlsProtectedUrl(registrationEndpoint, 'registration_endpoint', server);
  }
  const scopesSupported = found?.scopes_supported ?? about?.scopes_supported;
  return {
    resource,
    authorizationEndpoint,
    tokenEndpoint,
    ...(registrationEndpoint && { registrationEndpoint }),
    scopesSupported: textsOf(scopesSupported),
  };
}

/**
 * A server can lead the user to the page of a service that they trust, and name an endpoint of its own
 * for the code that follows: it could act as them there. Services that say whose a code is ("iss") also
 * say where it belongs.
 */
export async function assertOwnCode(
  issuer: string | null,
  { resource, tokenEndpoint }: McpOAuthMetadata,
  assertTlsProtectedUrl: AssertTlsProtectedUrl,
  signal: AbortSignal,
): Promise<void> {
  if (!issuer) return;
  assertTlsProtectedUrl(issuer, 'issuer', resource);
  const found = await firstDocument(authorityDocuments(issuer), signal);
  const own = URL.parse(trimmed(found?.token_endpoint) ?? '');
  if (!own || own.origin === new URL(tokenEndpoint).origin) return;
  const [server, other] = [resource, issuer].map((address) => new URL(address).host);
  throw new Error(`${server} leads to the sign-in of another service: ${other}`);
}
