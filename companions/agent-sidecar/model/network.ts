import process from 'node:process';
import type { Dispatcher } from 'undici';
import { createProxyChoice, type NetworkProxySettings, proxyAgentOptions } from '#shared/network';

export interface Network {
  fetch: typeof fetch;
  /**
   * Takes effect with the next request; what runs goes on where it is. `system` names the system's
   * own proxies, which may have changed since the start.
   */
  configure(settings: NetworkProxySettings | undefined, system?: NodeJS.ProcessEnv): void;
}

/** How long a reply may be silent is decided elsewhere. */
const CONNECTION = { headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 30_000 } };

async function connectThrough(proxy: string): Promise<Dispatcher> {
  const { ProxyAgent } = await import('./proxied.ts');
  return new ProxyAgent({ ...CONNECTION, ...proxyAgentOptions(proxy) });
}

/** Requests to the service, on the way that the user's proxy setting asks for. */
export function createNetwork(env: NodeJS.ProcessEnv = process.env): Network {
  let choose = createProxyChoice({ mode: 'system' }, env);
  const proxies = new Map<string, Promise<Dispatcher>>();

  return {
    async fetch(input, init) {
      const url = new URL(input instanceof Request ? input.url : input);
      const proxy = choose(url);
      if (!proxy) return await fetch(input, init);
      // A proxy that cannot be used fails the request: going past it is not what the user wants.
      const dispatcher = proxies.get(proxy) ?? connectThrough(proxy);
      proxies.set(proxy, dispatcher);
      const { fetch: request } = await import('./proxied.ts');
      // The package and the runtime describe the same things with types of their own.
      const options: object = { ...init, dispatcher: await dispatcher };
      return (await request(url, options)) as unknown as Response;
    },
    configure(settings = { mode: 'system' }, system = env) {
      choose = createProxyChoice(settings, system);
      proxies.clear();
    },
  };
}
