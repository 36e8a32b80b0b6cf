import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';

/** Host-core as it runs now, for a request that comes to nothing without it. */
export function requireHost(getHost: () => HostClient | null): HostClient {
  const host = getHost();
  if (!host) throw new CodedError('HOST_UNAVAILABLE', 'host unavailable');
  return host;
}
