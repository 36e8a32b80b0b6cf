import { BlockList, isIP } from 'node:net';
import process from 'node:process';
import { Agent, type Dispatcher, EnvHttpProxyAgent, ProxyAgent, fetch as request } from 'undici';
import type { NetworkProxySettings } from '#shared/settings';

export interface Network {
  fetch: typeof fetch;
  /** Takes effect with the next request; what runs goes on where it is. */
  configure(settings: NetworkProxySettings | undefined): void;
}

/** How long a reply may be silent is decided elsewhere. */
const CONNECTION = { headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 30_000 } };

/** The desktop leaves its own proxy setting here, and then the usual variables repeat it. */
const OWN_PROXY = 'WEXA_DESKTOP_PROXY_JSON';

/** Says which hosts are reached without the proxy: names, their subdomains, addresses and ranges. */
export function createBypass(list = ''): (url: URL) => boolean {
  const entries = list
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map((entry) => entry.toLowerCase());
  const addresses = new BlockList();
  for (const entry of entries) {
    const [address = '', bits] = entry.replace(/^\[|\]$/g, '').split('/');
    const kind = isIP(address);
    if (!kind) continue;
    const family = kind === 4 ? 'ipv4' : 'ipv6';
    const length = bits === undefined ? (kind === 4 ? 32 : 128) : Number(bits);
    try {
      addresses.addSubnet(address, length, family);
    } catch {
      // A range that is none matches nothing.
    }
  }
  return ({ hostname, host }) => {
    const name = hostname.replace(/^\[|\]$/g, '').toLowerCase();
    const kind = isIP(name);
    if (kind) return addresses.check(name, kind === 4 ? 'ipv4' : 'ipv6');
    return entries.some((entry) => {
      if (entry === '*' || entry === name || entry === host) return true;
      if (entry === '<local>') return !name.includes('.');
      return name.endsWith(`.${entry.replace(/^\*?\./, '')}`);
    });
  };
}

/** Requests to the service, on the way that the user's proxy setting asks for. */
export function createNetwork(env: NodeJS.ProcessEnv = process.env): Network {
  const direct = new Agent(CONNECTION);
  const fromEnvironment = () => {
    const everything = env.all_proxy ?? env.ALL_PROXY;
    return new EnvHttpProxyAgent({
      ...CONNECTION,
      httpProxy: env.http_proxy ?? env.HTTP_PROXY ?? everything,
      httpsProxy: env.https_proxy ?? env.HTTPS_PROXY ?? everything,
      noProxy: env.no_proxy ?? env.NO_PROXY,
    });
  };
  const routeFor = (settings: NetworkProxySettings | undefined): ((url: URL) => Dispatcher) => {
    if (settings?.mode === 'custom' && settings.url) {
      // The proxy resolves names in any case, which is all that sets "socks5h" apart.
      const uri = settings.url.replace(/^socks5h:/i, 'socks5:');
      const proxy = new ProxyAgent({ ...CONNECTION, uri });
      const bypasses = createBypass(settings.bypass);
      return (url) => (bypasses(url) ? direct : proxy);
    }
    const dispatcher =
      settings?.mode === 'direct' || (settings && env[OWN_PROXY]) ? direct : fromEnvironment();
    return () => dispatcher;
  };
  let current: string | undefined;
  let route = routeFor(undefined);

  const send = async (input: string | URL, init: Parameters<typeof request>[1]) =>
    await request(input, { ...init, dispatcher: route(new URL(input)) });

  return {
    fetch: send as unknown as typeof fetch,
    configure(settings) {
      const wanted = JSON.stringify(settings);
      if (wanted === current) return;
      current = wanted;
      try {
        route = routeFor(settings);
      } catch (error) {
        // Going past a proxy that the user asked for is no way out.
        route = () => {
          throw error;
        };
      }
    },
  };
}
