import process from 'node:process';
import { Agent, type Dispatcher, ProxyAgent } from 'undici';
import {
  createProxyChoice,
  formatProxyHref,
  isRelaxedNetworkPolicy,
  isSafeUserEndpointUrl,
  type NetworkProxySettings,
  normalizeNetworkProxy,
  parseProxyUrl,
  proxyAgentOptions,
} from '#shared/network';
import type { AppSettings } from '#shared/settings';
import { record } from '#shared/values';
import type { Secrets } from '../providers/secrets.ts';
import { SyncError } from './failure.ts';

const CONNECTION = { connections: 4, pipelining: 1, connect: { timeout: 30_000 } };
/** The main process keeps the proxy's password there, with the account that it belongs to. */
const PROXY_PASSWORD = 'network-proxy-password';

/** The way to a server that the user's network settings ask for. */
export function createWays(settings: { read(): AppSettings }, secrets: Secrets) {
  const ways = new Map<string, Dispatcher>();

  function withPassword(proxy: NetworkProxySettings): NetworkProxySettings {
    const address = parseProxyUrl(proxy.url);
    if (proxy.mode !== 'custom' || !address.ok || !address.value.username) return proxy;
    const { username, host } = address.value;
    const kept = record(JSON.parse(secrets.read(PROXY_PASSWORD) ?? 'null'));
    if (kept?.account !== `${username}@${host}`) return proxy;
    return {
      ...proxy,
      url: formatProxyHref({ ...address.value, password: String(kept.password) }),
    };
  }

  return {
    /** Fails for an address that must not be asked. */
    to(endpoint: string): Dispatcher {
      const all = settings.read();
      const allowInsecureHttp = isRelaxedNetworkPolicy(all);
      if (!isSafeUserEndpointUrl(endpoint, { allowInsecureHttp })) {
        throw new SyncError('INVALID', 'the address of the server can’t be used');
      }
      const choose = createProxyChoice(
        withPassword(normalizeNetworkProxy(all.networkProxy)),
        process.env,
      );
      const proxy = choose(new URL(endpoint)) ?? '';
      const way =
        ways.get(proxy) ??
        (proxy
          ? new ProxyAgent({ ...CONNECTION, ...proxyAgentOptions(proxy) })
          : new Agent(CONNECTION));
      ways.set(proxy, way);
      return way;
    },
  };
}
