// Runs a benchmark of test/bench by its name, on freshly built programs: node scripts/bench.mjs appends
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import process from 'node:process';
import { build } from './build.mjs';
import { ensurePackages, projectRoot } from './prepare.mjs';

const [name, ...args] = process.argv.slice(2);
if (!name) throw new Error('Name a benchmark of test/bench, such as "appends".');

ensurePackages();
await build();
const { build: bundle } = await import('esbuild');
const outfile = join(projectRoot, 'dist', 'bench', `${name}.mjs`);
await bundle({
  absWorkingDir: projectRoot,
  entryPoints: [`test/bench/${name}.ts`],
  outfile,
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
});
process.exitCode =
  spawnSync(process.execPath, [outfile, ...args], { stdio: 'inherit' }).status ?? 1;
