import type { Backends } from '#main/core';
import { formatProxyHref, type NetworkProxySettings, parseProxyUrl } from '#shared/network';
import { record } from '#shared/values';

/** Stands where a password is that only those may read who connect through the proxy. */
const MASK = '********';

const SECRET = 'network-proxy-password';

/**
 * Keeps the password of the user's proxy encrypted and apart from the settings, which many read. It
 * belongs to a user at a host: another host never gets it.
 */
export interface ProxyPassword {
  /** The form for the stored settings. A mask in the address keeps the password as it is. */
  conceal(proxy: NetworkProxySettings): Promise<NetworkProxySettings>;
  /** The form for pages, with a mask for the password. */
  mask(proxy: NetworkProxySettings): Promise<NetworkProxySettings>;
  /** The form that connects, with the password. */
  reveal(proxy: NetworkProxySettings): Promise<NetworkProxySettings>;
}

export function createProxyPassword(backends: Pick<Backends, 'getHost'>): ProxyPassword {
  const secret = { secretRef: SECRET };

  function read({ mode, url }: NetworkProxySettings) {
    const parsed = parseProxyUrl(url);
    return mode === 'custom' && parsed.ok ? parsed.value : undefined;
  }

  const accountOf = ({ username, host }: { username: string; host: string }) =>
    `${username}@${host}`;

  async function passwordOf(account: string): Promise<string | undefined> {
    const stored = await backends.getHost()?.call('secrets.getForRuntime', secret);
    const kept = stored?.value ? record(JSON.parse(stored.value)) : undefined;
    return kept?.account === account ? String(kept.password) : undefined;
  }

  async function withPassword(
    proxy: NetworkProxySettings,
    choose: (kept: string) => string,
  ): Promise<NetworkProxySettings> {
    const address = read(proxy);
    if (!address || !(address.username || address.password)) return proxy;
    const { password: own } = address;
    // One that is only tried has been typed just now.
    const kept = own && own !== MASK ? own : await passwordOf(accountOf(address));
    return { ...proxy, url: formatProxyHref({ ...address, password: kept ? choose(kept) : '' }) };
  }

  return {
    async conceal(proxy) {
      const address = read(proxy);
      const host = backends.getHost();
      if (!address?.password) {
        await host?.call('secrets.delete', secret);
        return proxy;
      }
      const { password } = address;
      const account = accountOf(address);
      if (password !== MASK) {
        const value = JSON.stringify({ account, password });
        await host?.call('secrets.set', { ...secret, value });
      }
      return { ...proxy, url: formatProxyHref({ ...address, password: '' }) };
    },
    mask: (proxy) => withPassword(proxy, () => MASK),
    reveal: (proxy) => withPassword(proxy, (password) => password),
  };
}
