// Packs for Windows: an archive that runs from any folder, and an installer for one user.
import { cp, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_ID, APP_NAME, APP_VERSION } from '../../src/shared/app/index.ts';
import { projectRoot, TRUST } from '../runtime.mjs';
import { laySystem, MAIN_PROGRAM, runtimeName } from './application.mjs';
import { run, sizeOf } from './tools.mjs';

/** The size that the installer has for the picture on its last page. */
const [WIDTH, HEIGHT] = [164, 314];
const ICON_SIZE = 96;
const PAPER = '#fffdf7';

/** The application's icon on paper, in the one format that the installer reads. */
async function installerPicture() {
  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const context = createCanvas(WIDTH, HEIGHT).getContext('2d');
  context.fillStyle = PAPER;
  context.fillRect(0, 0, WIDTH, HEIGHT);
  const icon = await loadImage(join(projectRoot, 'resources/icons/icon.png'));
  const left = (WIDTH - ICON_SIZE) / 2;
  context.drawImage(icon, left, left, ICON_SIZE, ICON_SIZE);
  const { data } = context.getImageData(0, 0, WIDTH, HEIGHT);
  // Blue, green and red, from the lowest row on; each row takes a multiple of four bytes.
  const row = WIDTH * 3;
  const head = Buffer.alloc(54);
  head.write('BM');
  head.writeUInt32LE(head.length + row * HEIGHT, 2);
  head.writeUInt32LE(head.length, 10);
  head.writeUInt32LE(40, 14);
  head.writeInt32LE(WIDTH, 18);
  head.writeInt32LE(HEIGHT, 22);
  head.writeUInt16LE(1, 26);
  head.writeUInt16LE(24, 28);
  const pixels = Buffer.alloc(row * HEIGHT);
  for (let at = 0; at < WIDTH * HEIGHT; at += 1) {
    const target = (HEIGHT - 1 - Math.floor(at / WIDTH)) * row + (at % WIDTH) * 3;
    for (const part of [0, 1, 2]) pixels[target + part] = data[at * 4 + 2 - part];
  }
  return Buffer.concat([head, pixels]);
}

export async function packWindows({ programs, work, out, system, manifest }) {
  const folder = join(work, APP_NAME);
  const app = join(folder, 'app');
  await cp(programs, app, { recursive: true });
  await laySystem(app, folder, system, manifest);
  const name = join(out, `tessary-${APP_VERSION}-windows-${system.split('-')[1]}`);
  const picture = join(work, 'installer.bmp');
  await writeFile(picture, await installerPicture());
  const settings = {
    PICTURE: picture,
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
