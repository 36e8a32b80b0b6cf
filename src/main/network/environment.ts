import {
  DEFAULT_NETWORK_PROXY_BYPASS,
  type NetworkProxySettings,
  PROXY_ENV_KEYS,
  PROXY_SETTINGS_VARIABLE,
} from '#shared/network';

type Environment = Record<string, string | undefined>;

/** Both spellings, since every program reads another one. */
export const bothCases = (names: string[], value: string) =>
  names.flatMap((name) => [
    [name, value],
    [name.toLowerCase(), value],
  ]);

function proxyVariables(
  { mode, url, bypass = DEFAULT_NETWORK_PROXY_BYPASS }: NetworkProxySettings,
  system: Environment,
): Environment {
  if (mode === 'direct') return {};
  if (mode === 'custom' && url) {
    // By this name alone, programs leave it to the proxy to look names up, as this one does.
    const way = url.replace(/^socks5?:/i, 'socks5h:');
    return {
      ...Object.fromEntries(bothCases(['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'], way)),
      ...Object.fromEntries(bothCases(['NO_PROXY'], bypass)),
      // Node.js takes no other proxies, and refuses to start with one.
      ...(/^https?:/i.test(url) ? { NODE_USE_ENV_PROXY: '1' } : {}),
      [PROXY_SETTINGS_VARIABLE]: JSON.stringify({ mode, url, bypass }),
    };
  }
  return system;
}

/** Lets programs that are started from now on use the same proxy as this one. */
export function createProxyEnvironment(env: Environment) {
  const names = [...PROXY_ENV_KEYS, PROXY_SETTINGS_VARIABLE];
  // An application that starts itself anew hands its own proxy on, which says nothing of the system.
  const original: Environment = env[PROXY_SETTINGS_VARIABLE]
    ? {}
    : Object.fromEntries(names.flatMap((name) => (env[name] ? [[name, env[name]]] : [])));

  return {
    /** The proxies that this process was started with. */
    original,
    /** `system` names those that count when the settings leave the choice to the system. */
    apply(settings: NetworkProxySettings, system: Environment): void {
      const variables = proxyVariables(settings, system);
      for (const name of names) {
        const value = variables[name];
        if (value === undefined) delete env[name];
        else env[name] = value;
      }
    },
  };
}
