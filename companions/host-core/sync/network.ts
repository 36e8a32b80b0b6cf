import { randomUUID } from 'node:crypto';
import { Agent, type Dispatcher, ProxyAgent } from 'undici';
import {
  createProxyChoice,
  isRelaxedNetworkPolicy,
  isSafeUserEndpointUrl,
  proxyAgentOptions,
} from '#shared/network';
import type { AppSettings } from '#shared/settings';
import type { Core } from '../core.ts';
import { SyncError } from './failure.ts';

const CONNECTION = { connections: 4, pipelining: 1, connect: { timeout: 30_000 } };

export interface WaysOptions {
  settings: { read(): AppSettings };
  /** The proxies that count now, as variables. The main process names them. */
  proxyVariables(): Record<string, string>;
  /** Whether a script chooses the proxies instead, which only the main process can ask. */
  isProxyScripted(): boolean;
}

export type Ways = ReturnType<typeof createWays>;

/** The way to a server that the user's network settings ask for. */
export function createWays({
  settings,
  proxyVariables,
  isProxyScripted,
  notify,
}: WaysOptions & Pick<Core, 'notify'>) {
  const ways = new Map<string, Dispatcher>();
  const lookups = new Map<string, (proxy?: string) => void>();

  async function proxyFor(url: URL): Promise<string | undefined> {
    if (!isProxyScripted()) return createProxyChoice({ mode: 'system' }, proxyVariables())(url);
    const lookupId = randomUUID();
    const answer = new Promise<string | undefined>((resolve) => lookups.set(lookupId, resolve));
    // Paths are nobody else's business.
    notify('configSync.findProxy', { lookupId, url: url.origin });
    return answer;
  }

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
    async to(endpoint: string): Promise<Dispatcher> {
      const allowInsecureHttp = isRelaxedNetworkPolicy(settings.read());
      if (!isSafeUserEndpointUrl(endpoint, { allowInsecureHttp })) {
        throw new SyncError('INVALID', 'the address of the server can’t be used');
      }
      return wayThrough((await proxyFor(new URL(endpoint))) ?? '');
    },

    /** The main process has asked the script. */
    found(lookupId: string, proxy?: string): { ok: boolean } {
      lookups.get(lookupId)?.(proxy);
      return { ok: lookups.delete(lookupId) };
    },
  };
}
