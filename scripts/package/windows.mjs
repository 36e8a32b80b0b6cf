// Packs for Windows: an archive that runs from any folder, and an installer for one user.
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_ID, APP_NAME, APP_VERSION } from '../../src/shared/app/index.ts';
import { projectRoot, TRUST } from '../runtime.mjs';
import { laySystem, MAIN_PROGRAM, runtimeName } from './application.mjs';
import { run, sizeOf } from './tools.mjs';

export async function packWindows({ programs, work, out, system, manifest }) {
  const folder = join(work, APP_NAME);
  const app = join(folder, 'app');
  await cp(programs, app, { recursive: true });
  await laySystem(app, folder, system, manifest);
  const name = join(out, `tessary-${APP_VERSION}-windows-${system.split('-')[1]}`);
  const settings = {
    NAME: APP_NAME,
    APP_ID,
    VERSION: APP_VERSION,
    FOLDER: folder,
    SIZE_KIB: Math.ceil((await sizeOf(folder)) / 1024),
    ICON: join(projectRoot, 'resources/icons/app-icon.ico'),
    RUNTIME: runtimeName(system),
    TRUST,
    MAIN_PROGRAM: MAIN_PROGRAM.replaceAll('/', '\\'),
  };
  const make = (script, output) =>
    run('makensis', [
      '-V2',
      '-INPUTCHARSET',
      'UTF8',
      ...Object.entries({ ...settings, OUTPUT: output }).map(([key, value]) => `-D${key}=${value}`),
      join(import.meta.dirname, script),
    ]);
  await make('windows-starter.nsi', join(folder, `${APP_NAME}.exe`));
  await run('zip', ['-q', '-r', '-9', `${name}.zip`, APP_NAME], { cwd: work });
  await make('windows-installer.nsi', `${name}-setup.exe`);
  return [`${name}.zip`, `${name}-setup.exe`];
}
