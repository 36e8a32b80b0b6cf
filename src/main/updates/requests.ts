/*
 * Ties the page's requests about updates to the controller it is given. State, checks and the
 * download page are passed on, while download and install throw here without reaching it.
 */
import type { IpcRegistrar } from '#main/core';
import type { AppUpdaterController } from './updater.ts';

export interface UpdateIpcOptions {
  registrar: IpcRegistrar;
  updater: AppUpdaterController;
}

/** Registers the requests about new versions. */
export function registerUpdateIpc({ registrar, updater }: UpdateIpcOptions): void {
  registrar.handle('updatesGetState', () => updater.getState());
  // As a manual check it rejects on failure and waits 15 seconds, not 8.
  registrar.handle('updatesCheck', () => updater.check({ manual: true }));
  // The user installs new versions: no package can replace itself.
  registrar.handle('updatesDownload', () => {
    throw new Error('in-app download is not supported on this install');
  });
  registrar.handle('updatesInstall', () => {
    throw new Error('no downloaded update to install');
  });
  registrar.handle('updatesOpenReleases', async () => {
    await updater.openReleases();
    return { ok: true };
  });
}
