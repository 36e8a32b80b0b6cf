import { join } from 'node:path';
import process from 'node:process';
import type { KeyStore } from '#platform';
import { createShell } from '#platform/chromium';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';

export type WholeApplication = Awaited<ReturnType<typeof startWholeApplication>>;

/** Stands for the system's, which keeps nothing of tests. */
const KEY_STORE: KeyStore = {
  isAvailable: () => true,
  encrypt: (text) => Buffer.from(text).reverse(),
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
};

/**
 * The built application, with a browser and a service of its own. `prepare` gets the folder that goes
 * with it, and may name other resources than the usual ones.
 */
export async function startWholeApplication(
  prepare: (folder: string) => { resourcesPath?: string; isPackaged?: boolean } = () => ({}),
) {
  const folder = temporaryFolder();
  const service = await startService(join(folder.path, 'service'));
  const programs = join(process.cwd(), 'dist');
  Object.assign(process.env, {
    WEXA_DESKTOP_DATA_DIR: join(folder.path, 'data'),
    WEXA_DESKTOP_AGENTS_DIR: join(folder.path, 'agents'),
    WEXA_DESKTOP_SEED_WORKSPACE: '',
    // Quits without a question.
    WEXA_DESKTOP_BOOT_PROBE: '1',
    TESSARY_SERVICE_URL: service.url,
    TESSARY_SERVICE_KEY_FILE: service.keyFile,
    TESSARY_SERVICE_ACCOUNT_FILE: service.accountFile,
  });
  /** Starts the application with what earlier runs have left in its folder. */
  async function run() {
    let tellEnded = () => {};
    const ended = new Promise<void>((resolve) => {
      tellEnded = resolve;
    });
    const shell = createShell({
      applicationPath: programs,
      resourcesPath: join(process.cwd(), 'resources'),
      headless: true,
      endProcess: tellEnded,
      ...prepare(folder.path),
    });
    Object.assign(shell.keyStore, KEY_STORE);
    // The service's address is read when its rules are loaded.
    const { createApplication } = await import('../../src/main/composition/application.ts');
    const application = createApplication({ shell, programs, env: process.env });
    await new Promise((booted, failed) => {
      application.start(booted).catch(failed);
    });
    const page = application.state.mainWindow?.page;
    if (!page) throw new Error('there is no window');
    return {
      application,
      page,
      shell,
      async quit() {
        shell.application.quit();
        await ended;
        await shell.dispose();
      },
    };
  }
  const whole = {
    ...(await run()),
    service,
    folder: folder.path,
    /** Quits, and starts again: `application`, `page` and `shell` are new ones then. */
    async restart() {
      await whole.quit();
      Object.assign(whole, await run());
    },
    async end() {
      await whole.quit();
      await service.stop();
      folder.remove();
    },
  };
  return whole;
}
