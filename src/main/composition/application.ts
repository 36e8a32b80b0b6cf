import process from 'node:process';
import { reportPreviousCrashDumps } from '#main/diagnostics';
import { provideDevelopmentService } from '#main/providers';
import { ensurePortableDesktopShortcut, readCloseBehavior } from '#main/shell';
import { messageOf } from '#shared/errors';
import { endingOf } from './ending.ts';
import { type ApplicationOptions, type Foundation, layFoundation } from './foundation.ts';
import { buildParts } from './parts.ts';
import { registerRequests } from './requests.ts';
import { registerShutdownHandlers } from './shutdown.ts';
import { type BootReport, registerApplicationActivation, startUp } from './start-up.ts';

/**
 * The whole main process: `foundation.ts` says who it is, `parts.ts` builds what it consists of,
 * `requests.ts` lets the page ask for it. `start-up.ts` and `shutdown.ts` are its two sequences.
 */
export function createApplication(options: ApplicationOptions) {
  const foundation = layFoundation(options);
  const parts = buildParts(foundation);
  const { shell, env, dataDir, logger, hasSingleInstanceLock } = foundation;
  const { application } = shell;
  const { state, children, lifecycle, turns, network, updater } = parts;

  registerApplicationActivation(application, lifecycle, state);
  const quitNow = registerShutdownHandlers({
    application,
    state,
    hasSingleInstanceLock,
    env,
    logger,
    isInstallingUpdate: () => updater.isInstallingUpdate(),
    confirmQuitDialog: lifecycle.confirmQuitDialog,
    restoreMainWindow: lifecycle.restoreMainWindow,
    ...endingOf(foundation, parts),
  });

  return {
    ...parts,
    dataDir,
    logger,
    /** Ends all in order, without asking. */
    quitNow,

    /**
     * Settles when the window stands; `onBooted` is told a moment later how the start went. A
     * second instance starts nothing.
     */
    async start(onBooted: (report: BootReport) => void = () => {}): Promise<void> {
      if (!hasSingleInstanceLock) return;
      await application.whenReady();
      await startUp({
        ...parts,
        application,
        logger,
        applyNetworkProxyFromAppSettings: network.applyNetworkProxyFromAppSettings,
        whenBooted: turns.lifecycle.whenBooted,
        bootHostStatus: turns.lifecycle.bootHostStatus,
        async bootBackends() {
          await turns.lifecycle.bootBackends();
          if (!children.host) return;
          await provideDevelopmentService(children.host, env).catch((error) =>
            logger.app('provider', 'warn', 'development service could not be set up', {
              data: messageOf(error),
            }),
          );
        },
        prepare() {
          lookBack(foundation);
          state.closeBehavior = readCloseBehavior(dataDir) ?? state.closeBehavior;
          registerRequests(foundation, parts);
          turns.openAgentHost();
          void parts.remoteHosts.open();
          void parts.modelsDevCatalog.ensureLoaded();
        },
        afterBoot: parts.scheduledRunner.start,
        onBooted(report) {
          void updater.startAutoCheck();
          onBooted(report);
        },
      });
    },
  };
}

export type DesktopApplication = ReturnType<typeof createApplication>;

/** What concerns earlier runs, and the place of a portable build. Nothing waits for it. */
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
    getDesktopPath: () => application.folder('desktop'),
    writeShortcut: system.writeShortcut,
    warn: () =>
      logger.app('diagnostics', 'warn', 'Portable desktop shortcut creation failed', {
        event: 'portableDesktopShortcutFailed',
      }),
  });
}
