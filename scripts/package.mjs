// Packs the application for those who only use it, into packages/: for all systems, or for those
// named on the command line, such as "linux-x64".
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import process from 'node:process';
import { ensurePackages, ensurePrograms } from './prepare.mjs';
import { projectRoot, runtime } from './runtime.mjs';

await ensurePackages();
await ensurePrograms({
  'dpkg-deb': 'dpkg',
  makensis: 'nsis',
  xz: 'xz-utils',
  zip: 'zip',
});
const packer = join(projectRoot, 'scripts/package/main.mjs');
const { status } = spawnSync(runtime(), [packer, ...process.argv.slice(2)], { stdio: 'inherit' });
process.exitCode = status ?? 1;
