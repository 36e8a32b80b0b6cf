import { Agent, type Dispatcher, ProxyAgent } from 'undici';
import {
  createProxyChoice,
  isRelaxedNetworkPolicy,
  isSafeUserEndpointUrl,
  proxyAgentOptions,
} from '#shared/network';
import type { AppSettings } from '#shared/settings';
import { SyncError } from './failure.ts';

const CONNECTION = { connections: 4, pipelining: 1, connect: { timeout: 30_000 } };

export interface WaysOptions {
  settings: { read(): AppSettings };
  /** The proxies that count now, as variables. The main process names them. */
  proxyVariables(): Record<string, string>;
}

/** The way to a server that the user's network settings ask for. */
export function createWays({ settings, proxyVariables }: WaysOptions) {
  const ways = new Map<string, Dispatcher>();

  function wayThrough(proxy: string): Dispatcher {
    const way =
      ways.get(proxy) ??
      (proxy
        ? new ProxyAgent({ ...CONNECTION, ...proxyAgentOptions(proxy) })
        : new Agent(CONNECTION));
    ways.set(proxy, way);
    return way;
  }

  return {
    /** Fails for an address that must not be asked. */
    to(endpoint: string): Dispatcher {
      const allowInsecureHttp = isRelaxedNetworkPolicy(settings.read());
      if (!isSafeUserEndpointUrl(endpoint, { allowInsecureHttp })) {
        throw new SyncError('INVALID', 'the address of the server can’t be used');
      }
      const choose = createProxyChoice({ mode: 'system' }, proxyVariables());
      return wayThrough(choose(new URL(endpoint)) ?? '');
    },
  };
}
