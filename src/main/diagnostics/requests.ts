import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type ApplicationAppearanceState,
  type Backends,
  type IpcRegistrar,
  type MainWindowState,
  openPath,
} from '#main/core';
import { isOpen } from '#main/shell';
import type { SystemShell } from '#platform';
import { buildBugReportUrl } from './feedback.ts';

export interface DiagnosticsIpcOptions {
  registrar: IpcRegistrar;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'developerMode'>;
  system: Pick<SystemShell, 'openPath'>;
  dataDir: string;
  backends: Backends;
  safeOpenExternal(url: string): Promise<void>;
  platform?: string;
  arch?: string;
}

/** Registers the requests of those who look for a fault, or report one. */
export function registerDiagnosticsIpc(options: DiagnosticsIpcOptions): void {
  const { registrar, state, system, dataDir, backends } = options;
  const { platform = process.platform, arch = process.arch } = options;

  registrar.handle('appOpenFeedback', async () => {
    const answer = await backends
      .getHost()
      ?.call('app.getVersion')
      .catch(() => undefined);
    const hostVersion = answer?.version;
    await options.safeOpenExternal(buildBugReportUrl({ platform, arch, hostVersion }));
    return { ok: true };
  });

  registrar.handle('logOpenFolder', async () => {
    const path = join(dataDir, 'logs');
    await mkdir(path, { recursive: true });
    await openPath(system, path);
    return { ok: true, path };
  });

  registrar.handle('devtoolsToggle', (request) => {
    if (!state.developerMode) throw new Error('developer mode is disabled');
    if (!isOpen(state.mainWindow)) throw new Error('window unavailable');
    const { devTools } = state.mainWindow.page;
    const open = typeof request?.open === 'boolean' ? request.open : !devTools.isOpen;
    if (open) devTools.open();
    else devTools.close();
    return { open };
  });
}
