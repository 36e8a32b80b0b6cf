import type { IpcRegistrar } from '#main/core';
import type { RemoteHosts } from './hosts.ts';

export interface RemoteHostIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  remoteHosts: Pick<RemoteHosts, 'list' | 'pair' | 'bootstrap' | 'remove'>;
}

export function registerRemoteHostIpc({ registrar, remoteHosts }: RemoteHostIpcOptions): void {
  registrar.handle('remoteHostList', async () => ({ hosts: await remoteHosts.list() }));
  registrar.handle('remoteHostPair', async (request) => ({
    host: await remoteHosts.pair(request),
  }));
  registrar.handle('remoteHostBootstrap', remoteHosts.bootstrap);
  registrar.handle('remoteHostRemove', async (request) => {
    await remoteHosts.remove(request?.hostKey);
    return { ok: true };
  });
}
