import { record, stringOf } from '#shared/values';
import { decodeCredentials } from './proxy.ts';

/** The HTTP client's options for a proxy. */
export function proxyAgentOptions(proxy: string) {
  // The proxy resolves names in any case, which is all that sets "socks5h" apart.
  const uri = proxy.replace(/^socks5h:/i, 'socks5:');
  // The client reads what is encoded in them by itself, but only for HTTP proxies.
  return { uri, ...decodeCredentials(new URL(uri)) };
}

/** The client's own words for it, wherever in the chain of causes they stand. */
const PROXY_REFUSAL = /^Proxy response \(407\)|^Proxy Authentication Required/;

/** What a user reads in their place. */
export const PROXY_REFUSED = 'The proxy refuses its user name or password';

/** Whether a request failed because the proxy wants another user name or password. */
export function isRefusedByProxy(error: unknown): boolean {
  for (let at = record(error); at; at = record(at.cause)) {
    if (at.status === 407 || /^UND_ERR_SOCKS5_AUTH/.test(stringOf(at.code))) return true;
    if (PROXY_REFUSAL.test(stringOf(at.message))) return true;
  }
  return false;
}
