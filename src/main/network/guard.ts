import { type LookupAddress, lookup as systemLookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import {
  classifyIpLiteral,
  isAcceptableResolvedAddress,
  isAcceptableUserEndpointAddress,
  isProxyFakeIpAddress,
  isPublicHostname,
  isPublicHttpsUrl,
  isUserSuppliedHostname,
  loggableUrl,
  type NetworkRoute,
  PublicNetworkPolicyError,
} from '#shared/network';

/**
 * The author of a request's address: the user or this build, somebody else, or a plugin, whose
 * manifest names the host.
 */
export type RequestOrigin = 'user' | 'third-party' | 'plugin';

/** Whether a name belongs to a network of the user, as everybody sees who reads it. */
export const isLocalName = (host: string): boolean =>
  !isPublicHostname(host) || /^[^.]+$|\.(?:lan|home\.arpa)$/i.test(host);

function resolverCode(code: unknown): string {
  return typeof code === 'string' && /^[A-Z0-9_]{1,32}$/.test(code) ? ` (${code})` : '';
}

/** The refusal for a name that has no address, by what the resolver says. */
export const unresolved = (host: string, code: unknown, route: NetworkRoute) =>
  new PublicNetworkPolicyError(`hostname does not resolve: ${host}${resolverCode(code)}`, {
    reason: 'resolve-failed',
    host,
    route,
  });

export interface GuardOptions {
  /** Also accept the addresses that transparent proxies make up for names. */
  allowsFakeIp(): boolean;
  lookup?: typeof systemLookup;
}

export interface Guard {
  /** Throws for an address that may not be asked at all. */
  assertUrl(url: URL, origin: RequestOrigin): void;
  /**
   * Looks names up for connections, and fails for one that leads where the policy does not allow.
   * What was judged is what gets connected, so a name cannot change its mind in between.
   */
  lookupFor(origin: RequestOrigin): LookupFunction;
  /** Judges a name that a proxy will look up again. */
  assertHost(host: string, origin: RequestOrigin): Promise<void>;
}

/** Keeps requests within the network policy: by their address, and by where its name leads. */
export function createGuard({ allowsFakeIp, lookup = systemLookup }: GuardOptions): Guard {
  function assertAddresses(
    host: string,
    addresses: LookupAddress[],
    origin: RequestOrigin,
    route: NetworkRoute,
  ): void {
    // A plugin says that it wants something in the user's own network, or it gets nothing there.
    const mayBeLocal = origin === 'user' || (origin === 'plugin' && isLocalName(host));
    for (const { address } of addresses) {
      const addressKind = classifyIpLiteral(address);
      const isAcceptable = mayBeLocal
        ? isAcceptableUserEndpointAddress(address, addressKind, route)
        : isAcceptableResolvedAddress(addressKind, route);
      if (isAcceptable || (isProxyFakeIpAddress(addressKind) && allowsFakeIp())) continue;
      throw new PublicNetworkPolicyError(
        `hostname resolves to a non-public address: ${host} -> ${address} (${addressKind}, ${route} route)`,
        { reason: 'non-public-address', host, address, addressKind, route },
      );
    }
  }

  return {
    assertUrl(url, origin) {
      const isAllowed =
        origin === 'third-party'
          ? isPublicHttpsUrl(url.href)
          : isUserSuppliedHostname(url.hostname);
      if (isAllowed) return;
      const message = `url rejected by the public-network policy: ${loggableUrl(url)}`;
      throw new PublicNetworkPolicyError(message, { reason: 'url-syntax' });
    },

    lookupFor: (origin) => (host, options, callback) => {
      lookup(host, { ...options, all: true }, (error, addresses) => {
        try {
          if (error) throw error;
          assertAddresses(host, addresses, origin, 'direct');
        } catch (refusal) {
          callback(refusal as NodeJS.ErrnoException, []);
          return;
        }
        const [first] = addresses;
        if (options.all) callback(null, addresses);
        else callback(null, first?.address ?? '', first?.family);
      });
    },

    async assertHost(host, origin) {
      const addresses = await new Promise<LookupAddress[]>((resolve, reject) => {
        lookup(host, { all: true }, (error, found) => {
          if (!error && found.length > 0) resolve(found);
          else reject(unresolved(host, error?.code, 'proxied'));
        });
      });
      assertAddresses(host, addresses, origin, 'proxied');
    },
  };
}
