import type { Backends, IpcRegistrar, SendToRenderer } from '#main/core';
import type { ConfigSyncState } from '#shared/host';

export interface ConfigSyncIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  sendToRenderer: SendToRenderer;
}

/**
 * Registers the requests about keeping several devices equal. Host-core does the work. Each state
 * that a request leads to is told before its answer, so that no page shows an older one.
 */
export function registerConfigSyncIpc(options: ConfigSyncIpcOptions): void {
  const { registrar, backends, sendToRenderer } = options;
  const { host } = backends;

  async function tell(answer: Promise<ConfigSyncState>): Promise<ConfigSyncState> {
    const state = await answer;
    sendToRenderer('configSyncChanged', state);
    return state;
  }

  registrar.handle('configSyncGetState', () => tell(host().call('configSync.getState')));
  registrar.handle('configSyncConfigure', (connection) =>
    tell(host().call('configSync.configure', connection)),
  );
  registrar.handle('configSyncSyncNow', () => tell(host().call('configSync.syncNow')));
  registrar.handle('configSyncPause', (paused) => tell(host().call('configSync.pause', paused)));
  registrar.handle('configSyncUnlock', (password) =>
    tell(host().call('configSync.unlock', password)),
  );
  registrar.handle('configSyncApprove', (decision) =>
    tell(host().call('configSync.approve', decision)),
  );
  registrar.handle('configSyncReject', (decision) =>
    tell(host().call('configSync.reject', decision)),
  );
  registrar.handle('configSyncMapProject', (folders) =>
    tell(host().call('configSync.mapProject', folders)),
  );
  registrar.handle('configSyncRestore', (revision) =>
    tell(host().call('configSync.restore', revision)),
  );
  registrar.handle('configSyncChangePassword', (passwords) =>
    tell(host().call('configSync.changePassword', passwords)),
  );
  registrar.handle('configSyncDisconnect', () => tell(host().call('configSync.disconnect')));

  registrar.handle('configSyncTest', (connection) => host().call('configSync.test', connection));
  registrar.handle('configSyncListHistory', () => host().call('configSync.listHistory'));
}
