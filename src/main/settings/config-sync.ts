import type { Backends, IpcRegistrar, SendToRenderer } from '#main/core';
import type { ConfigSyncMethods, ConfigSyncState } from '#shared/host';

export interface ConfigSyncIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  sendToRenderer: SendToRenderer;
}

/** The requests that answer the state of the synchronisation. */
const STATE_METHODS = {
  configSyncGetState: 'configSync.getState',
  configSyncConfigure: 'configSync.configure',
  configSyncSyncNow: 'configSync.syncNow',
  configSyncPause: 'configSync.pause',
  configSyncUnlock: 'configSync.unlock',
  configSyncApprove: 'configSync.approve',
  configSyncReject: 'configSync.reject',
  configSyncMapProject: 'configSync.mapProject',
  configSyncRestore: 'configSync.restore',
  configSyncChangePassword: 'configSync.changePassword',
  configSyncDisconnect: 'configSync.disconnect',
} as const satisfies Record<string, keyof ConfigSyncMethods>;

type StateRequest = keyof typeof STATE_METHODS;

/** Host-core synchronises and checks; here its answers only become known to the whole page. */
export function registerConfigSyncIpc(options: ConfigSyncIpcOptions): void {
  const { registrar, backends, sendToRenderer } = options;

  for (const key of Object.keys(STATE_METHODS) as StateRequest[]) {
    registrar.handle(key, async (request?: unknown) => {
      const call = backends.host().call as (
        method: string,
        params: unknown,
      ) => Promise<ConfigSyncState>;
      const state = await call(STATE_METHODS[key], request);
      sendToRenderer('configSyncChanged', state);
      return state;
    });
  }
  registrar.handle('configSyncTest', (request) => backends.host().call('configSync.test', request));
  registrar.handle('configSyncListHistory', () => backends.host().call('configSync.listHistory'));
}
