import { TESSARY_ORIGIN } from '#shared/models';
import { createProxyScript, type ProxyScript } from './proxy-script.ts';

const WATCH_MS = 60_000;
const SERVICE = new URL(TESSARY_ORIGIN);

/** The script that names a proxy for each address, while the system leaves the choice to one. */
export interface SystemScript {
  /** Takes the script at an address from now on, or none. */
  follow(address: string | undefined): void;
  readonly isInForce: boolean;
  /** Nothing without a script. */
  proxyFor(url: URL): Promise<string | undefined> | undefined;
  /** The script's proxy for the service. The agent uses it for all addresses. */
  serviceProxy(): Promise<string | undefined> | undefined;
  /** Called when that has changed by itself: a machine is carried from one network to another. */
  onChanged(listener: () => void): void;
}

export function createSystemScript(): SystemScript {
  let script: ProxyScript | undefined;
  let watch: NodeJS.Timeout | undefined;
  let tellChanged = () => {};
  const serviceProxy = () => script?.proxyFor(SERVICE);
  return {
    follow(address) {
      clearInterval(watch);
      script?.end();
      script = address ? createProxyScript(address) : undefined;
      if (!script) return;
      let last = serviceProxy();
      watch = setInterval(async () => {
        const before = await last;
        last = serviceProxy();
        if ((await last) !== before) tellChanged();
      }, WATCH_MS).unref();
    },
    get isInForce() {
      return script !== undefined;
    },
    proxyFor: (url) => script?.proxyFor(url),
    serviceProxy,
    onChanged(listener) {
      tellChanged = listener;
    },
  };
}
