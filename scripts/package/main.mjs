// Packs the application for each system. Runs on the application's own Node.js.
import { mkdir, mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import process from 'node:process';
import { packRemoteHost } from '../pack-remote-host.mjs';
import { giveUp, projectRoot } from '../runtime.mjs';
import { step } from '../steps.mjs';
import { layPrograms } from './application.mjs';
import { packLinux } from './linux.mjs';
import { packMacos } from './macos.mjs';
import { packWindows } from './windows.mjs';

/**
 * The keys are also the names that the command line accepts. Both kinds of Mac share a packer,
 * which reads the processor from the name.
 */
const PACKERS = {
  'linux-x64': packLinux,
  'win32-x64': packWindows,
  'darwin-arm64': packMacos,
  'darwin-x64': packMacos,
};

const systems = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(PACKERS);
/**
 * Checked before anything is built or the former packages are deleted.
 */
const unknown = systems.find((system) => !PACKERS[system]);
if (unknown)
  giveUp(`There are no packages for "${unknown}", only for ${Object.keys(PACKERS).join(', ')}.`);

// Whoever installs the packages is to read their files, however private those of the packer are.
process.umask(0o022);
const manifest = JSON.parse(await readFile(join(projectRoot, 'package.json'), 'utf8'));
const out = join(projectRoot, 'packages');
const folder = await mkdtemp(join(tmpdir(), 'tessary-package-'));
/**
 * Counts in millions of bytes: 52,428,800 bytes show as 52.4 MB.
 */
const megabytes = async (file) => `${((await stat(file)).size / 1e6).toFixed(1)} MB`;

try {
  const programs = join(folder, 'programs');
  // Built once for all systems; each packer copies the result into its own folder and adds what
  // its system needs.
  await step('Building the application', layPrograms(programs, manifest));
  // A tool that finds its archive there would add to it.
  await rm(out, { recursive: true, force: true });
  await mkdir(out, { recursive: true });
  const pack = async (system) => {
    // The packers run at the same time, and a folder for each keeps their files apart.
    const work = join(folder, system);
    await mkdir(work);
    return PACKERS[system]({ programs, work, out, system, manifest });
  };
  const files = await step(`Packing for ${systems.join(', ')}`, Promise.all(systems.map(pack)));
  // This writes into the output folder too, so it has to come after that has been emptied.
  const remoteHost = await step('Packing the program for other machines', packRemoteHost(out));
  for (const file of [...files.flat(), remoteHost])
    console.log(`${await megabytes(file)}  ${basename(file)}`);
  console.log(`They lie in ${out}`);
} finally {
  // Runs after a failure as well; packages that were finished by then stay in the output folder.
  await rm(folder, { recursive: true, force: true });
}
