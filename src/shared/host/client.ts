import type { Call } from '#shared/rpc';
import type { HostMethods } from './methods.ts';

/**
 * Host-core as the rest of the main process uses it. The process behind it may be another after
 * each wait, so keep a function that answers the current client, not the client.
 */
export interface HostClient {
  isAvailable(): boolean;
  call: Call<HostMethods>;
}
