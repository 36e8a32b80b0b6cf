import type { Dispatcher } from 'undici';
import { networkRefusalBehind, PublicNetworkPolicyError } from '#shared/network';
import { record } from '#shared/values';
import { type Guard, unresolved } from './guard.ts';

const MAX_HOPS = 5;

/** The author of the first address. Redirects always count as written by others. */
export type PublicOrigin = 'user' | 'third-party';

export interface PublicFetchOptions {
  guard: Guard;
  dispatchers: Record<PublicOrigin, Dispatcher>;
  /** Called before the user's own choice is asked without encryption; false forbids it. */
  admitInsecure(host: string): boolean;
}

/** Error codes of the system for a name that can't be looked up. */
const NO_ADDRESS = /^(?:ENOTFOUND|ENODATA|EAI_\w+)$/;

/** The refusal that lies behind a failed request, or its failure as it is. */
function reasonFor(error: unknown, { hostname }: URL): unknown {
  const code = record(record(error)?.cause)?.code;
  return typeof code === 'string' && NO_ADDRESS.test(code)
    ? unresolved(hostname, code, 'direct')
    : (networkRefusalBehind(error) ?? error);
}

/** Judges each redirect like an address that somebody else has written. */
export function createFetchPublic({ guard, dispatchers, admitInsecure }: PublicFetchOptions) {
  return async (
    address: string,
    init: RequestInit = {},
    chosenBy: PublicOrigin = 'third-party',
  ): Promise<Response> => {
    let url = new URL(address);
    for (let hop = 0; hop <= MAX_HOPS; hop += 1) {
      const origin = hop === 0 ? chosenBy : 'third-party';
      guard.assertUrl(url, origin);
      if (url.protocol !== 'https:' && !admitInsecure(url.hostname)) {
        throw new PublicNetworkPolicyError('url is not encrypted', { reason: 'url-syntax' });
      }
      const options: object = { dispatcher: dispatchers[origin], redirect: 'manual' };
      const response = await fetch(url, { ...init, ...options }).catch((error) => {
        throw reasonFor(error, url);
      });
      const location = response.headers.get('location');
      if (response.status < 300 || response.status > 399 || !location) return response;
      await response.body?.cancel();
      url = new URL(location, url);
    }
    throw new PublicNetworkPolicyError('too many redirects', { reason: 'redirect-limit' });
  };
}
