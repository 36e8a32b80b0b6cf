import { isDeepStrictEqual } from 'node:util';
import { type Dispatcher, setGlobalDispatcher } from 'undici';
import type { Backends, SendToRenderer } from '#main/core';
import type { BrowserSessions, ProxyRules } from '#platform';
import { CodedError } from '#shared/errors';
import type { NetworkProxyTestResult } from '#shared/ipc';
import {
  createProxyChoice,
  type NetworkProxySettings,
  normalizeNetworkProxy,
  proxyVariablesOf,
  validateNetworkProxy,
} from '#shared/network';
import { record } from '#shared/values';
import { bothCases, createProxyEnvironment } from './environment.ts';
import { createFetchPublic, type PublicOrigin } from './fetch-public.ts';
import { createGuard, type GuardOptions } from './guard.ts';
import { createNetworkPolicy, type PolicyInForce } from './policy.ts';
import { createProxyPassword, type ProxyPassword } from './proxy-password.ts';
import { createProxyTest } from './proxy-test.ts';
import { type RelayOptions, withRelay } from './relay.ts';
import type { StandInFor } from './stand-ins.ts';
import { readSystemProxy, type SystemProxy, type SystemProxyOptions } from './system-proxy.ts';
import { createSystemScript } from './system-script.ts';
import { createTraffic, type ProxyFor } from './traffic.ts';

export interface NetworkOptions {
  backends: Pick<Backends, 'getHost'>;
  sendToRenderer: SendToRenderer;
  /** The environment of this process: what it starts later inherits the proxy from there. */
  env?: NodeJS.ProcessEnv;
  /** Their pages take the same way out. */
  sessions?: BrowserSessions;
  lookup?: GuardOptions['lookup'];
  systemProxy?: SystemProxyOptions;
  /** Public places that are on this machine. */
  standInFor?: StandInFor;
}

const WATCH_MS = 60_000;

/** For what web sockets bring to plugins, in bytes. */
export const MAX_PLUGIN_MESSAGE_BYTES = 1024 * 1024;

/** The built-in browser's pages. */
export const BROWSER_PARTITION = 'persist:work-browser';

const rulesOf = ({ mode, url = '', bypass }: NetworkProxySettings): ProxyRules =>
  mode === 'custom' ? { mode, rules: url, bypass } : { mode };

/**
 * The way out of this process. From here on every `fetch` goes through the proxy of the settings
 * and stays within the network policy.
 */
export interface Network extends PolicyInForce {
  /** The proxy in force, as the settings name it. */
  currentNetworkProxy(): NetworkProxySettings;
  /**
   * The proxies that count while the settings leave the choice to the system, as the usual
   * variables. A script's answer for the service stands for all: that is where the agent asks.
   */
  systemProxies(): Promise<Record<string, string | undefined>>;
  /** The proxy for an address; nothing for one that is reached directly. */
  proxyFor(address: string): Promise<string | undefined>;
  /**
   * Runs `handler` with the variables that send a program through the proxy, also where that is none
   * that HTTP clients know, or another one for each address.
   */
  withHttpProxy<Result>(
    handler: (variables: NodeJS.ProcessEnv) => Promise<Result>,
  ): Promise<Result>;
  /**
   * Runs `handler` with the address of a proxy on this machine that reaches what `allows` names, and
   * nothing else. It ends with the handler.
   */
  withOwnProxy<Result>(
    allows: RelayOptions['allows'],
    handler: (proxyUrl: string) => Promise<Result>,
  ): Promise<Result>;
  /** Called when they have changed by themselves. */
  onSystemProxiesChanged(listener: () => void): void;
  /** Takes the settings, or their member `networkProxy`. */
  applyNetworkProxy(settings: unknown): Promise<void>;
  /** Names host-core the proxies of the agent's commands. A new one has to be told again. */
  tellHostProxy(): void;
  /** Lets proxy and policy follow the settings. */
  applyNetworkProxyFromAppSettings(settings: unknown): Promise<void>;
  password: ProxyPassword;
  /** Sends one request through a proxy that is not saved yet. */
  testNetworkProxy(proxy: unknown): Promise<NetworkProxyTestResult>;
  /**
   * Reads an address that somebody else has written, or that can lead to one. Each redirect is
   * judged like the first address: public, encrypted, and by name as well as by where it leads. What
   * the user chose may lie in their own network, but lead to public addresses only.
   */
  fetchPublic(address: string, init?: RequestInit, chosenBy?: PublicOrigin): Promise<Response>;
  /**
   * The way to hosts that a plugin's manifest names. A name that looks public has to lead to a public
   * address. Redirects are left to who asks.
   */
  pluginDispatcher: Dispatcher;
}

export function createNetwork({
  backends,
  sendToRenderer,
  env = process.env,
  sessions,
  lookup,
  systemProxy,
  standInFor = () => undefined,
}: NetworkOptions): Network {
  const { apply: applyPolicy, ...policy } = createNetworkPolicy(sendToRenderer);
  const environment = createProxyEnvironment(env);
  const password = createProxyPassword(backends);
  const guard = createGuard({ allowsFakeIp: policy.relaxedNetworkPolicyEnabled, lookup });

  let system = environment.original;
  let current: NetworkProxySettings = { mode: 'system' };
  let choose = createProxyChoice(current, system);
  const script = createSystemScript();
  let watch: NodeJS.Timeout | undefined;
  let tellChanged = () => {};
  const proxyFor: ProxyFor = (url) => script.proxyFor(url) ?? choose(url);
  const ordinary = createTraffic({ guard, origin: 'user', proxyFor, standInFor });
  const cautious = createTraffic({ guard, origin: 'third-party', proxyFor, standInFor });
  const plugins = createTraffic({
    guard,
    origin: 'plugin',
    proxyFor,
    maxMessageBytes: MAX_PLUGIN_MESSAGE_BYTES,
  });
  const ways = [ordinary, cautious, plugins];
  setGlobalDispatcher(ordinary.dispatcher);

  async function applyResolvedConfig(settings: NetworkProxySettings): Promise<void> {
    if (!sessions) return;
    await sessions.default.setProxy(rulesOf(settings));
    await sessions
      .of(BROWSER_PARTITION)
      .setProxy(rulesOf(settings))
      .catch(() => {});
  }

  function tellHostProxy(): void {
    backends
      .getHost()
      ?.call('tools.setProxy', { variables: proxyVariablesOf(env), isScripted: script.isInForce })
      // One that has gone is told when it is back.
      .catch(() => {});
  }

  async function applyNetworkProxy(settings: unknown): Promise<void> {
    const fields = record(settings);
    const checked = validateNetworkProxy(
      fields && 'networkProxy' in fields ? fields.networkProxy : settings,
    );
    if (!checked.ok) throw new CodedError('INVALID_ARGUMENT', checked.error);
    const read = await readSystemProxy(systemProxy);
    const { variables, script: address } = read ?? { variables: {} };
    // Variables of the environment were set for this program, so they count before the system's
    // own.
    const isNamed = Object.keys(environment.original).length > 0;
    system = { ...variables, ...environment.original };
    current = checked.value;
    script.follow(current.mode === 'system' && !isNamed ? address : undefined);
    choose = createProxyChoice(current, system);
    for (const { forgetProxies } of ways) forgetProxies();
    environment.apply(current, system);
    tellHostProxy();
    clearInterval(watch);
    if (current.mode === 'system' && !isNamed) watchSystem(read);
    await applyResolvedConfig(current);
  }

  /** Follows the system's own settings: a machine is carried from one network to another. */
  function watchSystem(known: SystemProxy | undefined): void {
    watch = setInterval(async () => {
      const now = await readSystemProxy(systemProxy);
      if (!now || isDeepStrictEqual(now, known) || current.mode !== 'system') return;
      await applyNetworkProxy(current);
      tellChanged();
    }, WATCH_MS).unref();
  }

  const testProxy = createProxyTest(() => system);

  return {
    ...policy,
    currentNetworkProxy: () => current,
    async systemProxies() {
      const answer = script.serviceProxy();
      if (!answer) return proxyVariablesOf(env);
      const proxy = await answer;
      return { HTTP_PROXY: proxy, HTTPS_PROXY: proxy };
    },
    proxyFor: async (address) => proxyFor(new URL(address)),
    withHttpProxy(handler) {
      const variables = proxyVariablesOf(env);
      const isUnknown = Object.values(variables).some((way = '') => /^(?:socks|https:)/i.test(way));
      if (!script.isInForce && !isUnknown) return handler(variables);
      return withRelay({ proxyFor }, (url) =>
        handler(Object.fromEntries(bothCases(['HTTP_PROXY', 'HTTPS_PROXY'], url))),
      );
    },
    withOwnProxy: (allows, handler) => withRelay({ proxyFor, allows }, handler),
    onSystemProxiesChanged(listener) {
      tellChanged = listener;
      script.onChanged(listener);
    },
    applyNetworkProxy,
    tellHostProxy,

    async applyNetworkProxyFromAppSettings(settings: unknown): Promise<void> {
      const { networkPolicy, networkProxy } = record(settings) ?? {};
      applyPolicy(networkPolicy);
      await applyNetworkProxy(await password.reveal(normalizeNetworkProxy(networkProxy)));
    },

    password,
    testNetworkProxy: async (proxy) =>
      testProxy(await password.reveal(normalizeNetworkProxy(proxy))),

    fetchPublic: createFetchPublic({
      guard,
      dispatchers: { user: ordinary.dispatcher, 'third-party': cautious.dispatcher },
      admitInsecure(host) {
        policy.noteInsecureUserEndpoint(host);
        return policy.allowInsecureUserEndpointsEnabled();
      },
    }),
    pluginDispatcher: plugins.dispatcher,
  };
}
