import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { compareVersions } from 'compare-versions';
import type { Backends, MainEvents, MainProcessState } from '#main/core';
import type { Logger } from '#main/log';
import type { FollowSettings } from '#main/settings';
import type { DesktopShell } from '#main/shell';
import type { Application } from '#platform';
import { APP_NAME, APP_VERSION } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { HostStatus } from '#shared/ipc';
import { quitWithLastWindow } from './shutdown.ts';

/** A start that takes longer is waited for in the window, which says how it goes. */
const PATIENCE_MS = 3000;

/** The page gets this long to listen before it is told how the start went. */
const PAGE_SETTLE_MS = 300;

/** How the start went; times are milliseconds since the process began. */
export interface BootReport {
  hostStatus: HostStatus;
  windowShownMs: number;
  bootedMs: number;
}

export interface BackendStart {
  state: Pick<MainProcessState, 'backendsStarting' | 'quitting'>;
  logger: Pick<Logger, 'app'>;
  /** Brings up host-core, the agent and all that they hold. Fails when one of the two can't start. */
  bootBackends(): Promise<void>;
}

export interface StartUpOptions extends BackendStart {
  application: Application;
  state: MainProcessState;
  desktopShell: DesktopShell;
  backends: Backends;
  events: Pick<MainEvents, 'backends'>;
  /** Settles once they are up, which may be long after a boot that failed. */
  whenBooted(): Promise<void>;
  bootHostStatus(bootError: unknown): HostStatus;
  followSettings: FollowSettings;
  /** Jobs before the back ends: none waits, and none may fail. */
  prepare(): void;
  /** Jobs that run by themselves from now on. */
  afterBoot(): void;
  /** The page has been told; what was chosen in menus meanwhile has been done. */
  onBooted(report: BootReport): void;
}

/** Answers what kept the back ends from coming up; nothing when they are. */
export async function startBackends({
  state,
  logger,
  bootBackends,
}: BackendStart): Promise<unknown> {
  const boot = bootBackends();
  state.backendsStarting = boot.catch(() => {});
  try {
    await boot;
    return undefined;
  } catch (error) {
    if (!state.quitting) {
      const data = messageOf(error);
      logger.app('runtime', 'error', 'backend boot failed', { code: 'HOST_UNAVAILABLE', data });
    }
    return error;
  } finally {
    state.backendsStarting = null;
  }
}

/** From the moment that windows can be opened to the moment that the user can work. */
export async function startUp(options: StartUpOptions): Promise<void> {
  const { application, state, desktopShell } = options;

  desktopShell.applyDevelopmentBranding();
  options.prepare();
  desktopShell.createTray();
  application.setAboutPanel({ name: APP_NAME, version: APP_VERSION });
  desktopShell.installFirstApplicationMenu();

  let opening: Promise<void> | undefined;
  const openWindow = () => {
    opening ??= openFirstWindow(options);
    return opening;
  };
  const impatience = setTimeout(() => openWindow().catch(() => {}), PATIENCE_MS);
  const bootError = await startBackends(options);
  clearTimeout(impatience);
  // A quit during the start needs no window.
  if (state.quitting) return;
  // After a failed start, the stored settings follow once host-core runs.
  if (bootError !== undefined) void options.whenBooted().then(() => applyStoredSettings(options));
  options.afterBoot();

  await applyStoredSettings(options);
  await openWindow();
  if (state.quitting) return;
  const windowShownMs = Math.round(performance.now());

  setTimeout(() => {
    const hostStatus = options.bootHostStatus(bootError);
    options.events.backends.emit(hostStatus);
    state.applicationBooted = true;
    desktopShell.flushPendingApplicationMenuCommands();
    options.onBooted({ hostStatus, windowShownMs, bootedMs: Math.round(performance.now()) });
  }, PAGE_SETTLE_MS);
}

async function openFirstWindow(options: StartUpOptions): Promise<void> {
  const { application, state, desktopShell } = options;
  if (state.quitting) return;
  try {
    await desktopShell.ensureWindow();
  } catch (error) {
    if (state.quitting) return;
    throw error;
  }
  // Not before: the launcher's window may come and go while the application starts.
  quitWithLastWindow(application, state);
}

/** Without readable settings the global shortcuts still get their default keys. */
async function applyStoredSettings(options: StartUpOptions): Promise<void> {
  const { desktopShell, backends, followSettings } = options;
  const settings = await backends
    .getHost()
    ?.call('settings.get')
    .catch(() => undefined);
  if (settings) {
    // The back ends have met a proxy that is no use already, and logged it.
    await followSettings(settings).catch(() => {});
    return;
  }
  desktopShell.applyPluginLauncherShortcut(undefined);
  desktopShell.applyToggleWindowShortcut(undefined);
}

/** The version that a command line starts, if it is newer. Only installed ones have a version. */
async function newerVersion([, program = '']: string[]): Promise<string | undefined> {
  const manifest = join(dirname(program), '..', '..', 'package.json');
  const { version } = JSON.parse(await readFile(manifest, 'utf8'));
  return version && compareVersions(version, APP_VERSION) > 0 ? version : undefined;
}

/**
 * Brings the window back when the user starts the application again or clicks its dock icon. One that
 * was updated while it ran may give way to the new version.
 */
export function registerApplicationActivation(
  application: Pick<
    Application,
    'onActivate' | 'onSecondStart' | 'onBecomeActive' | 'relaunch' | 'quit'
  >,
  desktopShell: Pick<DesktopShell, 'restoreMainWindow' | 'hasVisibleWindow' | 'confirmQuitDialog'>,
  state: Pick<
    MainProcessState,
    'quitting' | 'applicationBooted' | 'quitQuestionOpen' | 'quitConfirmed'
  >,
): void {
  const restore = () => void desktopShell.restoreMainWindow();
  application.onActivate(restore);
  application.onSecondStart(async ({ argv }) => {
    // The second process has ended already, and this one is about to.
    if (state.quitting) return application.relaunch(argv);
    restore();
    const version = await newerVersion(argv).catch(() => undefined);
    if (!version || state.quitQuestionOpen) return;
    state.quitQuestionOpen = true;
    state.quitConfirmed = await desktopShell.confirmQuitDialog(version).catch(() => false);
    state.quitQuestionOpen = false;
    if (!state.quitConfirmed) return;
    application.relaunch(argv);
    application.quit();
  });
  application.onBecomeActive(() => {
    if (!state.quitting && state.applicationBooted && !desktopShell.hasVisibleWindow()) restore();
  });
}
