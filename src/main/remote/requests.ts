/*
 * Binds four window requests to the remote hosts, wrapping results in objects where needed.
 */
import type { IpcRegistrar } from '#main/core';
import type { RemoteHostsBoot } from './hosts.ts';

export interface RemoteHostIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  remoteHosts: Pick<RemoteHostsBoot, 'list' | 'pair' | 'bootstrapHost' | 'removeHost'>;
}

export function registerRemoteHostIpc({ registrar, remoteHosts }: RemoteHostIpcOptions): void {
  registrar.handle('remoteHostList', async () => ({ hosts: await remoteHosts.list() }));
  registrar.handle('remoteHostPair', async (request) => ({
    host: await remoteHosts.pair(request),
  }));
  // Passed without its object, so it can't rely on "this"; its result is the answer as it stands.
  registrar.handle('remoteHostBootstrap', remoteHosts.bootstrapHost);
  registrar.handle('remoteHostRemove', async (request) => {
    // A missing request reaches removeHost as an undefined key.
    await remoteHosts.removeHost(request?.hostKey);
    return { ok: true };
  });
}
