/*
 * Builds the desktop shell on a shell kept in memory, so that a test can drive windows, tray and
 * menus. A test's request starts in the page: `ask` has the window evaluate a call of the bridge,
 * and the answer comes back the same way. The desktop shell, the registrar and the functions
 * returned share one state object, which is how they agree on the main window. Whoever opens an
 * application has to close it, or its folders stay on the disk.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createContributions } from '#main/contributions';
import {
  createEnds,
  createMainEvents,
  createMainProcessState,
  createRegistrar,
  createSendToRenderer,
  tellPage,
} from '#main/core';
import { createDesktopShell, type DesktopShellOptions } from '#main/shell';
import { createMemoryShell, type MemoryWindow } from '#platform/memory';
import { IPC, type IpcResult, type RequestKey } from '#shared/ipc';
import { fakeBackends } from '#test/fake-host';
import { pageFolder } from '#test/pages';

/** The application's windows, tray and menus on a desktop that a test plays. */
export function openApplication(
  options: Partial<DesktopShellOptions> & { pageAddress?: string } = {},
) {
  const files = pageFolder({ 'index.html': '<!doctype html><title>Tessary</title>' });
  const dataDir = mkdtempSync(join(tmpdir(), 'tessary-data-'));
  const shell = createMemoryShell();
  shell.application.isReady = true;
  const state = createMainProcessState(false);
  const logged: { level: string; message: string; fields: unknown }[] = [];
  const events = createMainEvents();
  const ends = createEnds({ app() {} });
  const sendToRenderer = createSendToRenderer(state);
  tellPage(events, sendToRenderer);
  // The given options are spread last, so a test can replace any of these defaults, even the
  // backends.
  const desktopShell = createDesktopShell({
    shell,
    state,
    dataDir,
    isDevelopmentBuild: true,
    renderer: {
      bridge: files.path('bridge.js'),
      file: files.path('index.html'),
      developmentAddress: options.pageAddress,
    },
    logger: { app: (_category, level, message, fields) => logged.push({ level, message, fields }) },
    backends: fakeBackends(() => null),
    ends,
    getRunningSessionIds: () => [],
    getRemoteSessions: () => [],
    onPageReady() {},
    events,
    sendToRenderer,
    safeOpenExternal: (url) => shell.system.openExternal(url),
    refreshReleaseNotes() {},
    contributions: createContributions(),
    env: {},
    platform: 'linux',
    ...options,
  });
  const { registrar } = createRegistrar({
    requests: shell.requests,
    // Looked up at each call, because the main window is opened only after the registrar is made.
    getMainWindow: () => state.mainWindow,
    getLauncherWindow: () => state.pluginLauncherWindow,
    getBackendRouter: () => null,
    untilStarted: () => null,
  });
  desktopShell.registerIpc(registrar);

  /** Sends a request from the window's page, and answers what comes back. */
  async function ask(window: MemoryWindow, key: RequestKey, ...args: unknown[]) {
    // The call travels as source text, so arguments have to survive JSON: 'a' and 1 become
    // `bridge.invoke("channel", "a", 1)`, while a date arrives as a string.
    const call = [IPC.invoke[key], ...args].map((arg) => JSON.stringify(arg)).join(', ');
    return (await window.page.evaluate(`bridge.invoke(${call})`)) as IpcResult;
  }

  return {
    shell,
    state,
    desktopShell,
    events,
    ends,
    logged,
    dataDir,
    sendToRenderer,
    ask,

    /** The main window, opened if need be, with a page that listens. */
    async window(): Promise<MemoryWindow> {
      await desktopShell.ensureWindow();
      // The state and the memory shell's list hold the same object; the list's type also gives the
      // test the page.
      const window = shell.windows.all.find((one) => one === state.mainWindow);
      if (!window) throw new Error('there is no main window');
      await ask(window, 'menuRendererReady');
      return window;
    },

    close() {
      // Windows go first, as their page may come from the files that are removed next.
      for (const window of shell.windows.all) window.destroy();
      files.remove();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}
