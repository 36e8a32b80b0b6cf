import type { Dispatcher } from 'undici';
import { networkRefusalBehind, PublicNetworkPolicyError } from '#shared/network';
import type { Guard } from './guard.ts';

const MAX_REDIRECTS = 5;

export interface PublicFetchOptions {
  guard: Guard;
  dispatcher: Dispatcher;
}

/** Judges each redirect like the first address. */
export function createFetchPublic({ guard, dispatcher }: PublicFetchOptions) {
  return async (address: string, init: RequestInit = {}): Promise<Response> => {
    let url = new URL(address);
    for (let hop = 0; hop <= MAX_REDIRECTS; hop += 1) {
      guard.assertUrl(url, 'third-party');
      const options: object = { dispatcher, redirect: 'manual' };
      const response = await fetch(url, { ...init, ...options }).catch((error) => {
        throw networkRefusalBehind(error) ?? error;
      });
      const location = response.headers.get('location');
      if (response.status < 300 || response.status > 399 || !location) return response;
      await response.body?.cancel();
      url = new URL(location, url);
    }
    throw new PublicNetworkPolicyError('too many redirects', { reason: 'redirect-limit' });
  };
}
