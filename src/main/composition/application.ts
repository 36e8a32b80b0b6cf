import process from 'node:process';
import type { ChildrenState } from '#main/children';
import type { InvokeInternal, MainEvents, MainProcessState } from '#main/core';
import { reportPreviousCrashDumps } from '#main/diagnostics';
import type { Logger } from '#main/log';
import type { PluginRuntime } from '#main/plugins';
import { ensurePortableDesktopShortcut, readCloseBehavior } from '#main/shell';
import { messageOf } from '#shared/errors';
import { openControlServer } from './control-server.ts';
import type { CurrentWorkspace } from './current-workspace.ts';
import { showFailedStart } from './failed-start.ts';
import { type ApplicationOptions, type Foundation, layFoundation } from './foundation.ts';
import { buildParts } from './parts.ts';
import { registerIpcHandlers } from './requests.ts';
import { registerShutdownHandlers } from './shutdown.ts';
import { type BootReport, registerApplicationActivation, startUp } from './start-up.ts';
import { takeTerminalPath } from './terminal-path.ts';

/** The main process, as its entry, its automations and its tests work with it. */
export interface DesktopApplication {
  dataDir: string;
  logger: Logger;
  state: MainProcessState;
  workspace: CurrentWorkspace;
  /** The programs that run now. */
  children: ChildrenState;
  events: MainEvents;
  plugins: PluginRuntime;
  /** Does what a request of the page does. */
  invokeInternal: InvokeInternal;
  /**
   * Settles when the window stands, and fails when none can; `onBooted` is told a moment later how
   * the start went. A second instance starts nothing.
   */
  start(onBooted?: (report: BootReport) => void): Promise<void>;
  /** Ends all in order, without asking. */
  quitNow(): void;
}

/**
 * `foundation.ts` says who this process is, `parts.ts` builds what it consists of, `requests.ts`
 * lets the page ask for it. `start-up.ts` and `shutdown.ts` are its two sequences.
 */
export function createApplication(options: ApplicationOptions): DesktopApplication {
  const foundation = layFoundation(options);
  const parts = buildParts(foundation);
  const { shell, env, dataDir, logger, hasSingleInstanceLock } = foundation;
  const { application } = shell;
  const { state, backends, events, desktopShell, updater, invokeInternal } = parts;
  const { runtime } = parts.turns;

  registerApplicationActivation(application, desktopShell, state);
  const quitNow = registerShutdownHandlers({
    application,
    state,
    hasSingleInstanceLock,
    env,
    logger,
    confirmQuitDialog: desktopShell.confirmQuitDialog,
    showQuestions: shell.dialogs.bringForward,
    restoreMainWindow: desktopShell.restoreMainWindow,
    ends: parts.ends,
  });

  function prepare(): void {
    lookBack(foundation);
    state.closeBehavior = readCloseBehavior(dataDir) ?? state.closeBehavior;
    registerIpcHandlers(foundation, parts);
    if (application.isPackaged) void takeTerminalPath(env, backends, runtime.whenBooted());
    void parts.remoteHosts.open();
    void parts.modelsDevCatalog.ensureLoaded();
  }

  return {
    dataDir,
    logger,
    state,
    workspace: parts.workspace,
    children: parts.children,
    events,
    plugins: parts.plugins,
    invokeInternal,
    quitNow,

    async start(onBooted = () => {}) {
      if (!hasSingleInstanceLock) return leaveToOther(foundation);
      await application.whenReady();
      await startUp({
        application,
        state,
        logger,
        desktopShell,
        backends,
        events,
        followSettings: parts.followSettings,
        whenBooted: runtime.whenBooted,
        bootHostStatus: runtime.bootHostStatus,
        bootBackends: runtime.bootBackends,
        prepare,
        afterBoot: parts.scheduledRunner.start,
        onBooted(report) {
          parts.pluginStart.begin();
          openControlServer(foundation, parts);
          void updater.startAutoCheck();
          onBooted(report);
        },
      });
    },
  };
}

/** The instance that runs comes forward, unless it hangs. */
async function leaveToOther({ shell, logger }: Foundation): Promise<void> {
  if (!(await shell.application.isOtherTold)) {
    await showFailedStart(shell, (text) => text('startup.otherHangs')).catch((error) => {
      logger.app('lifecycle', 'error', 'the other instance hangs', { data: messageOf(error) });
    });
  }
  shell.application.quit();
}

/** Looks after earlier runs and the place of a portable build. Nothing waits for it. */
function lookBack({ shell: { application, system }, dataDir, logger, env }: Foundation): void {
  void reportPreviousCrashDumps({
    dataDir,
    crashDumpsDirectory: application.folder('crashDumps'),
    logger,
  });
  void ensurePortableDesktopShortcut({
    platform: process.platform,
    isPackaged: application.isPackaged,
    executable: env.PORTABLE_EXECUTABLE_FILE,
    // Windows may keep the desktop elsewhere than in the home folder.
    getDesktopPath: () => env.PORTABLE_DESKTOP || application.folder('desktop'),
    writeShortcut: system.writeShortcut,
    warn: () =>
      logger.app('diagnostics', 'warn', 'Portable desktop shortcut creation failed', {
        event: 'portableDesktopShortcutFailed',
      }),
  });
}
