/*
 * Answers two requests: one opens the folder of the logs, the other switches the developer tools
 * of the main window. The state is read at each request, so a change of developer mode counts from
 * the next one.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AppearanceState,
  type IpcRegistrar,
  type MainWindowState,
  stripWinLongPrefix,
} from '#main/core';
import { isOpen } from '#main/shell';
import type { SystemShell } from '#platform';

export interface DiagnosticsIpcOptions {
  registrar: IpcRegistrar;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<AppearanceState, 'developerMode'>;
  system: Pick<SystemShell, 'openPath'>;
  dataDir: string;
}

/** Registers the requests of those who look for a fault. */
export function registerDiagnosticsIpc(options: DiagnosticsIpcOptions): void {
  const { registrar, state, system, dataDir } = options;

  registrar.handle('logOpenFolder', async () => {
    const path = join(dataDir, 'logs');
    // Makes the folder if there is none yet; with recursive, an existing one is no error.
    await mkdir(path, { recursive: true });
    await system.openPath(stripWinLongPrefix(path));
    return { ok: true, path };
  });

  registrar.handle('devtoolsToggle', (request) => {
    if (!state.developerMode) throw new Error('developer mode is disabled');
    if (!isOpen(state.mainWindow)) throw new Error('window unavailable');
    const { devTools } = state.mainWindow.page;
    // An explicit true or false is obeyed, so repeating it changes nothing; otherwise the present
    // state is turned round.
    const open = typeof request?.open === 'boolean' ? request.open : !devTools.isOpen;
    if (open) devTools.open();
    else devTools.close();
    return { open };
  });
}
