import { withoutEnd } from '#shared/values';
import {
  type AddressKind,
  bareHostname,
  classifyIpLiteral,
  isCloudMetadataAddress,
  isCloudMetadataHost,
  parseIpv4,
} from './addresses.ts';

/** How a request travels: by itself, through a proxy, or nobody knows. */
export type NetworkRoute = 'direct' | 'proxied' | 'unknown';

/** Proxies that answer name look-ups themselves hand out addresses of this kind. */
export function isProxyFakeIpAddress(kind: AddressKind): boolean {
  return kind === 'benchmark';
}

const USER_ENDPOINT_KINDS: ReadonlySet<AddressKind> = new Set<AddressKind>([
  'public',
  'loopback',
  'private',
  'cgnat',
  'link-local',
  'ula',
  'site-local',
]);

/** Whether an endpoint that the user typed may lie at this address. */
export function isAcceptableUserEndpointAddress(
  address: string,
  kind: AddressKind,
  route: NetworkRoute,
): boolean {
  if (isCloudMetadataAddress(address)) return false;
  return USER_ENDPOINT_KINDS.has(kind) || (isProxyFakeIpAddress(kind) && route === 'proxied');
}

/** Whether something that the user did not name, such as a redirect, may lie at this address. */
export function isAcceptableResolvedAddress(kind: AddressKind, route: NetworkRoute): boolean {
  return kind === 'public' || (isProxyFakeIpAddress(kind) && route === 'proxied');
}

/**
 * An address hides behind other spellings: "0x7f.1" is one of this machine's. Answers the host as
 * a request would read it, and nothing when no request could.
 */
function readHost(host: string): string | undefined {
  if (!/^[\da-fx.]+$/.test(host) || parseIpv4(host) !== null) return host;
  try {
    const { hostname } = new URL(`http://${host}`);
    return parseIpv4(hostname) === null ? host : hostname;
  } catch {
    return undefined;
  }
}

const isLiteral = (host: string) => host.includes(':') || parseIpv4(host) !== null;

/** Whether everybody would reach the same host by this name or address. */
export function isPublicHostname(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const plain = withoutEnd(value.trim().toLowerCase(), '.');
  const bracketed = /^\[(.*)\]$/.exec(plain)?.[1];
  if (bracketed !== undefined) {
    return bracketed.includes(':') && classifyIpLiteral(bracketed) === 'public';
  }
  const host = readHost(plain);
  if (!host || host.startsWith('[')) return false;
  if (isLiteral(host)) return classifyIpLiteral(host) === 'public';
  return !/^(?:.*\.)?localhost$|\.(?:local|internal)$/.test(host);
}

/** Whether the user may name this host as an endpoint: own machines too, cloud metadata never. */
export function isUserSuppliedHostname(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const host = readHost(bareHostname(value));
  if (!host || isCloudMetadataHost(host)) return false;
  return (
    !isLiteral(host) || isAcceptableUserEndpointAddress(host, classifyIpLiteral(host), 'direct')
  );
}

/** The parsed address; nothing for one that is broken or carries credentials. */
function parsePlainUrl(value: unknown): URL | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined;
  const url = new URL(value);
  return url.username || url.password ? undefined : url;
}

export function isPublicHttpsUrl(value: unknown): boolean {
  const url = parsePlainUrl(value);
  return url?.protocol === 'https:' && isPublicHostname(url.hostname);
}

export function isSafeUserEndpointUrl(
  value: unknown,
  { allowInsecureHttp = false }: { allowInsecureHttp?: boolean } = {},
): boolean {
  const url = parsePlainUrl(value);
  if (!url) return false;
  const encrypted = url.protocol === 'https:';
  return (
    (encrypted || (allowInsecureHttp && url.protocol === 'http:')) &&
    isUserSuppliedHostname(url.hostname)
  );
}

const PROXY_ENTRY = /^(?:PROXY|HTTPS?|SOCKS[45]?)\s+\S+$/i;

/** Reads the list of proxies that the network stack names for an address. */
export function classifyProxyRoute(proxyList: unknown): NetworkRoute {
  if (typeof proxyList !== 'string') return 'unknown';
  const entries = proxyList
    .split(';')
    .map((entry) => entry.trim())
    .filter(Boolean);
  if (entries.length === 0) return 'unknown';
  if (entries.every((entry) => /^DIRECT$/i.test(entry))) return 'direct';
  const proxied = entries.every((entry) =>
    entry.split(',').every((proxy) => PROXY_ENTRY.test(proxy.trim())),
  );
  return proxied ? 'proxied' : 'unknown';
}
