import { Agent, type Dispatcher, ProxyAgent } from 'undici';
import { proxyAgentOptions } from '#shared/network';
import { TOOLS } from '#shared/tools';
import type { Guard, RequestOrigin } from './guard.ts';
import type { StandInFor } from './stand-ins.ts';

/** The most patient requests wait this long; all others set a limit of their own. */
const CONNECTION = {
  headersTimeout: TOOLS.PlatformMedia.timeoutMs,
  bodyTimeout: TOOLS.PlatformMedia.timeoutMs,
};

/** Throws for a proxy that cannot be used. */
export function connectThrough(proxy: string): Dispatcher {
  return new ProxyAgent({ ...CONNECTION, ...proxyAgentOptions(proxy) });
}

/** Answers later where a script has to be asked. */
export type ProxyFor = (url: URL) => string | undefined | Promise<string | undefined>;

export interface TrafficOptions {
  guard: Guard;
  origin: RequestOrigin;
  /** The proxy for an address; nothing for one that is reached directly. */
  proxyFor: ProxyFor;
  /** None for plugins: they ask the real places, also while somebody works on the application. */
  standInFor?: StandInFor;
  /** For web sockets, in bytes. */
  maxMessageBytes?: number;
}

/** Sends every request on the way that the settings ask for, or not at all. */
export function createTraffic(options: TrafficOptions) {
  const { guard, origin, proxyFor, standInFor, maxMessageBytes } = options;
  const proxies = new Map<string, Dispatcher>();
  const direct = new Agent({
    ...CONNECTION,
    connect: { lookup: guard.lookupFor(origin) },
    ...(maxMessageBytes && { webSocket: { maxPayloadSize: maxMessageBytes } }),
  });

  /** The proxy looks the name up again, so it is judged before. */
  async function judged(url: URL, proxy: ReturnType<ProxyFor>): Promise<string | undefined> {
    const way = await proxy;
    if (way) await guard.assertHost(url.hostname, origin);
    return way;
  }

  const dispatcher: Dispatcher = direct.compose((dispatch) => (options, handler) => {
    const url = new URL(options.path, options.origin);
    guard.assertUrl(url, origin);
    const standIn = standInFor?.(url);
    if (standIn) return dispatch({ ...options, ...standIn }, handler);
    const send = (proxy: string | undefined) => {
      if (!proxy) return dispatch(options, handler);
      const through = proxies.get(proxy) ?? connectThrough(proxy);
      proxies.set(proxy, through);
      return through.dispatch(options, handler);
    };
    const proxy = proxyFor(url);
    const mayGo = proxy && origin !== 'user' ? judged(url, proxy) : proxy;
    if (!(mayGo instanceof Promise)) return send(mayGo);
    mayGo.then(send).catch((error) => handler.onResponseError?.(null as never, error));
    return true;
  });

  return {
    dispatcher,
    /** Lets go of the proxies of former settings; what still runs through them goes on. */
    forgetProxies(): void {
      for (const proxy of proxies.values()) void proxy.close();
      proxies.clear();
    },
  };
}
