import { join } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import type { Shell } from '#platform';
import { APP_NAME } from '#shared/app';
import { CodedError, messageOf } from '#shared/errors';
import { createApplication, type DesktopApplication } from './application.ts';
import { automationOf } from './automation.ts';
import { showFailedStart } from './failed-start.ts';
import { programsFolder } from './folders.ts';

export interface OpeningOptions {
  /** The layer that drives the desktop. */
  createShell(places: {
    applicationPath: string;
    resourcesPath: string;
    iconPath: string;
    isPackaged: boolean;
  }): Shell;
  /** False where the application runs from its sources. */
  isPackaged: boolean;
}

/** Starts the application, and says on the screen what keeps it from starting. */
export async function openApplication({ createShell, isPackaged }: OpeningOptions): Promise<void> {
  const programs = programsFolder(fileURLToPath(import.meta.url));
  const resourcesPath = join(programs, '..', 'resources');
  const shell = createShell({
    applicationPath: programs,
    resourcesPath,
    isPackaged,
    iconPath: join(resourcesPath, 'icons', 'icon.png'),
  });

  const automation = automationOf(process.env);

  async function sayWhy(error: unknown): Promise<void> {
    // An automation has nobody who would read the message.
    if (automation) return;
    const isOldBrowser = error instanceof CodedError && error.errorCode === 'BROWSER_TOO_OLD';
    await showFailedStart(shell, (text) =>
      isOldBrowser ? text('startup.oldBrowser') : messageOf(error),
    ).catch(() => {});
  }

  async function build(): Promise<DesktopApplication> {
    try {
      return createApplication({ shell, programs, env: process.env });
    } catch (error) {
      console.error(`${APP_NAME} can't start: ${messageOf(error)}`);
      await sayWhy(error);
      return process.exit(1);
    }
  }
  const application = await build();

  // From a terminal that is left, or a system that shuts down.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, application.quitNow);

  try {
    await application.start((report) => {
      automation?.(application, report)
        .catch((error) => console.error(error))
        .finally(() => shell.application.quit());
    });
  } catch (error) {
    const data = messageOf(error);
    application.logger.app('lifecycle', 'error', 'main window failed to open', { data });
    await sayWhy(error);
    process.exitCode = 1;
    application.quitNow();
  }
}
