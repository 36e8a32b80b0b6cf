import { Agent, fetch } from 'undici';
import type { NetworkProxyTestResult } from '#shared/ipc';
import { TESSARY_ORIGIN } from '#shared/models';
import { createProxyChoice, normalizeNetworkProxy, validateNetworkProxy } from '#shared/network';
import { reasonOf } from './reason.ts';
import { connectThrough } from './traffic.ts';

const TIMEOUT_MS = 8000;

/** Tries a proxy by a request to the service, apart from all others. Never fails. */
export function createProxyTest(
  systemProxies: () => Record<string, string | undefined>,
  address = TESSARY_ORIGIN,
) {
  return async (value: unknown): Promise<NetworkProxyTestResult> => {
    const checked = validateNetworkProxy(normalizeNetworkProxy(value));
    if (!checked.ok) return checked;
    // Everything goes through a proxy that is to be tried, whatever it may leave alone later.
    const proxy = createProxyChoice(
      { ...checked.value, bypass: '' },
      systemProxies(),
    )(new URL(address));
    let dispatcher: Agent | ReturnType<typeof connectThrough> | undefined;
    try {
      dispatcher = proxy ? connectThrough(proxy) : new Agent();
      const signal = AbortSignal.timeout(TIMEOUT_MS);
      const { status } = await fetch(address, { method: 'HEAD', dispatcher, signal });
      return status < 500 ? { ok: true } : { ok: false, error: `HTTP ${status}` };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    } finally {
      await dispatcher?.destroy();
    }
  };
}
