// The entry of the main process in an installed application. Nobody types a command to start it, so
// variables that others would set there may stand in a file of the data folder.
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { APP_VERSION } from '#shared/app';
import { messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

const dataDir = process.env.WEXA_DESKTOP_DATA_DIR || join(homedir(), '.wexa-desktop');
const variables = join(dataDir, 'environment');
if (existsSync(variables)) process.loadEnvFile(variables);

/** Programs keep there what was compiled of them, in a folder for each version. */
async function forgetFormerVersions(folder: string): Promise<void> {
  const former = (await readdir(folder)).filter((version) => version !== APP_VERSION);
  await Promise.all(former.map((version) => rm(join(folder, version), { recursive: true })));
}

// Modules read the environment when they are loaded, and some fail over what they find there.
const [{ createShell, hasBrowser, systemLocale, tellWithoutBrowser }, opening] = await Promise.all([
  import('#platform/chromium'),
  import('./open.ts').catch((error: unknown) => ({ problem: messageOf(error) })),
]);
if ('problem' in opening || !hasBrowser()) {
  const { text } = textsIn(resolveLocale(systemLocale()));
  const message =
    'problem' in opening
      ? `${text('startup.stalledTitle')}\n\n${opening.problem}`
      : text('startup.noBrowser');
  console.error(message);
  await tellWithoutBrowser(message, [text('common.close')]).catch(() => {});
  process.exit(1);
}
await opening.openApplication({ createShell, isPackaged: true });
forgetFormerVersions(join(dataDir, 'compiled')).catch(() => {});
