import { join } from 'node:path';
import process from 'node:process';
import { ensurePrivateFolder, resolveDataDir } from '#main/core';
import { startCrashReporter } from '#main/diagnostics';
import { ignoreBrokenStdio, installMainProcessErrorHandlers, Logger } from '#main/log';
import type { Application, SchemeOptions, Shell } from '#platform';
import { APP_ID, APP_NAME } from '#shared/app';
import { type BundledFiles, bundledFiles } from './folders.ts';

/**
 * Pages load pictures, scripts and video from these. They have to be known before the desktop is
 * ready; their areas serve them, with `schemes.handle`, before a window opens.
 */
const URL_SCHEMES: SchemeOptions[] = [
  // Video files that a chat refers to.
  { scheme: 'wexa-video', standard: true, secure: true, fetch: true, stream: true },
  // Files that a plugin's theme brings along.
  {
    scheme: 'plugin-asset',
    standard: true,
    secure: true,
    fetch: true,
    cors: true,
    stream: true,
  },
];

export interface ApplicationOptions {
  shell: Shell;
  /** The folder that the build writes. */
  programs: string;
  env: NodeJS.ProcessEnv;
}

const INSTALLATION_NAME = 'Wexa-Desktop';
const DEVELOPMENT_INSTALLATION_NAME = 'Wexa-Desktop Dev';

/**
 * The desktop's own folder for us. The lock belongs to it, so there is one for each data folder,
 * however that was named.
 */
function userDataFolder(application: Application, dataDir: string): string {
  const home = application.folder('home');
  const isUsual = (development: boolean) =>
    dataDir === resolveDataDir({ override: undefined, development, home });
  const usual =
    (isUsual(false) && INSTALLATION_NAME) || (isUsual(true) && DEVELOPMENT_INSTALLATION_NAME);
  return usual ? join(application.folder('applicationData'), usual) : join(dataDir, 'shell');
}

/** The process's identity, its files, and its log. */
export interface Foundation {
  shell: Shell;
  env: NodeJS.ProcessEnv;
  /** Everything that the application keeps for its user. */
  dataDir: string;
  logger: Logger;
  /** Run from its sources, or told to be one. */
  isDevelopmentBuild: boolean;
  /** False in a second instance, which only calls the first one and starts nothing. */
  hasSingleInstanceLock: boolean;
  /** The programs and pages that belong to the application. */
  files: BundledFiles;
}

export function layFoundation({ shell, programs, env }: ApplicationOptions): Foundation {
  ignoreBrokenStdio();
  installMainProcessErrorHandlers();

  const { application } = shell;
  const isDevelopmentBuild = env.WEXA_DESKTOP_DEV === '1' || !application.isPackaged;
  const dataDir = resolveDataDir({
    override: env.WEXA_DESKTOP_DATA_DIR,
    development: isDevelopmentBuild,
    home: application.folder('home'),
  });
  // Every child works in the same folder.
  env.WEXA_DESKTOP_DATA_DIR = dataDir;
  // Without this, Windows looks for a program in the folder that it is to work in, before it looks at
  // PATH: a project could bring its own.
  if (process.platform === 'win32') env.NoDefaultCurrentDirectoryInExePath = '1';

  application.setName(APP_NAME);
  if (!application.hasSwitch('user-data-dir')) {
    application.setFolder('userData', userDataFolder(application, dataDir));
  }
  for (const folder of [dataDir, application.folder('userData')]) ensurePrivateFolder(folder);
  // Host-core keeps the agent out of it.
  env.WEXA_DESKTOP_SHELL_DIR = application.folder('userData');
  if (process.platform === 'win32') application.setUserModelId(APP_ID);
  const hasSingleInstanceLock = application.requestSingleInstanceLock();

  const logger = new Logger({
    dataDir,
    minLevel: isDevelopmentBuild ? 'debug' : 'info',
    mirrorConsole: false,
  });
  installMainProcessErrorHandlers({
    emit: ({ message, code, recoverable, detail }) =>
      logger.app('runtime', 'error', message, { code, data: { recoverable, detail } }),
  });
  shell.schemes.register(URL_SCHEMES);
  startCrashReporter({ application, crashReporter: shell.crashReporter, dataDir, logger });

  return {
    shell,
    env,
    dataDir,
    logger,
    isDevelopmentBuild,
    hasSingleInstanceLock,
    files: bundledFiles(programs, application.resourcesPath, env),
  };
}
