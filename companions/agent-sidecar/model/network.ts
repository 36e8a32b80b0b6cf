import process from 'node:process';
import type { Dispatcher } from 'undici';
import {
  createProxyBypass,
  DEFAULT_NETWORK_PROXY_BYPASS,
  type NetworkProxySettings,
} from '#shared/network';

export interface Network {
  fetch: typeof fetch;
  /** Takes effect with the next request; what runs goes on where it is. */
  configure(settings: NetworkProxySettings | undefined): void;
}

/** How long a reply may be silent is decided elsewhere. */
const CONNECTION = { headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 30_000 } };

/** The desktop leaves its own proxy setting here, and then the usual variables repeat it. */
const OWN_PROXY = 'WEXA_DESKTOP_PROXY_JSON';

type Route = (url: URL) => Dispatcher;

/** Nothing where no proxy is asked for: then the runtime's own `fetch` does. */
async function routeFor(
  settings: NetworkProxySettings | undefined,
  env: NodeJS.ProcessEnv,
): Promise<Route | undefined> {
  if (settings?.mode === 'custom' && settings.url) {
    const { Agent, ProxyAgent } = await import('undici');
    // The proxy resolves names in any case, which is all that sets "socks5h" apart.
    const uri = settings.url.replace(/^socks5h:/i, 'socks5:');
    const proxy = new ProxyAgent({ ...CONNECTION, uri });
    const direct = new Agent(CONNECTION);
    const bypasses = createProxyBypass(settings.bypass ?? DEFAULT_NETWORK_PROXY_BYPASS);
    return (url) => (bypasses(url) ? direct : proxy);
  }
  // The variables may be left over from a proxy of the settings that was since taken out.
  if (settings?.mode === 'direct' || (settings && env[OWN_PROXY])) return undefined;
  const everything = env.all_proxy ?? env.ALL_PROXY;
  const httpProxy = env.http_proxy ?? env.HTTP_PROXY ?? everything;
  const httpsProxy = env.https_proxy ?? env.HTTPS_PROXY ?? everything;
  if (!httpProxy && !httpsProxy) return undefined;
  const { EnvHttpProxyAgent } = await import('undici');
  const noProxy = env.no_proxy ?? env.NO_PROXY;
  const dispatcher = new EnvHttpProxyAgent({ ...CONNECTION, httpProxy, httpsProxy, noProxy });
  return () => dispatcher;
}

/** Requests to the service, on the way that the user's proxy setting asks for. */
export function createNetwork(env: NodeJS.ProcessEnv = process.env): Network {
  let current: string | undefined;
  // A proxy that cannot be used fails the requests: going past it is not what the user wants.
  let route = routeFor(undefined, env);
  route.catch(() => undefined);

  return {
    async fetch(input, init) {
      const dispatcherFor = await route;
      if (!dispatcherFor) return await fetch(input, init);
      const { fetch: request } = await import('undici');
      const url = new URL(input instanceof Request ? input.url : input);
      // The package and the runtime describe the same things with types of their own.
      const options: object = { ...init, dispatcher: dispatcherFor(url) };
      return (await request(url, options)) as unknown as Response;
    },
    configure(settings) {
      const wanted = JSON.stringify(settings);
      if (wanted === current) return;
      current = wanted;
      route = routeFor(settings, env);
      route.catch(() => undefined);
    },
  };
}
