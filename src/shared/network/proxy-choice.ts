import { createProxyBypass } from './bypass.ts';
import { DEFAULT_NETWORK_PROXY_BYPASS, type NetworkProxySettings } from './proxy.ts';

type Environment = Record<string, string | undefined>;

/** Set for the programs that the desktop starts, while the user's settings name a proxy. */
export const PROXY_SETTINGS_VARIABLE = 'WEXA_DESKTOP_PROXY_JSON';

/** The usual variables leave the scheme out where it is plain HTTP. */
const proxyIn = (env: Environment, name: string) => {
  const value = (env[name.toLowerCase()] || env[name])?.trim();
  return value && !value.includes('://') ? `http://${value}` : value || undefined;
};

/**
 * Says through which proxy an address is reached; nothing for one that is reached directly. The
 * system's own proxies are those that the environment names.
 */
export function createProxyChoice(
  { mode, url: custom, bypass }: NetworkProxySettings,
  env: Environment,
): (url: URL) => string | undefined {
  if (mode === 'direct') return () => undefined;
  if (mode === 'custom' && custom) {
    const bypasses = createProxyBypass(bypass ?? DEFAULT_NETWORK_PROXY_BYPASS);
    return (url) => (bypasses(url) ? undefined : custom);
  }
  const http = proxyIn(env, 'HTTP_PROXY') ?? proxyIn(env, 'ALL_PROXY');
  const https = proxyIn(env, 'HTTPS_PROXY') ?? proxyIn(env, 'ALL_PROXY') ?? http;
  const bypasses = createProxyBypass(env.no_proxy || env.NO_PROXY || '');
  return (url) => (bypasses(url) ? undefined : url.protocol === 'http:' ? http : https);
}
