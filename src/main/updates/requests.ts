import type { IpcRegistrar } from '#main/core';
import type { AppUpdaterController } from './updater.ts';

export interface UpdateIpcOptions {
  registrar: IpcRegistrar;
  updater: AppUpdaterController;
}

/** Registers the requests about new versions. */
export function registerUpdateIpc({ registrar, updater }: UpdateIpcOptions): void {
  registrar.handle('updatesGetState', () => updater.getState());
  registrar.handle('updatesCheck', () => updater.check({ manual: true }));
  registrar.handle('updatesDownload', () => updater.download());
  registrar.handle('updatesInstall', () => {
    updater.install();
    return { ok: true };
  });
  registrar.handle('updatesOpenReleases', async () => {
    await updater.openReleases();
    return { ok: true };
  });
}
