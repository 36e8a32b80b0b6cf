// Packs the application for those who only use it, into packages/: for all systems, or for those
// named on the command line, such as "linux-x64".
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import process from 'node:process';
import { ensurePackages, ensurePrograms } from './prepare.mjs';
import { projectRoot, runtime } from './runtime.mjs';

const systems = process.argv.slice(2);
const isFor = (name) => systems.length === 0 || systems.some((system) => system.startsWith(name));

await ensurePackages();
await ensurePrograms({
  ...(isFor('linux') && { 'dpkg-deb': 'dpkg', xz: 'xz-utils' }),
  ...(isFor('win32') && { makensis: 'nsis', zip: 'zip' }),
  ...(isFor('darwin') && { zip: 'zip' }),
});
const packer = join(projectRoot, 'scripts/package/main.mjs');
const { status } = spawnSync(runtime(), [packer, ...systems], { stdio: 'inherit' });
process.exitCode = status ?? 1;
