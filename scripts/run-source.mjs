import { spawnSync } from 'node:child_process';
import { copyFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import process from 'node:process';
import { ensureBuilt } from './build.mjs';
import { ensurePackages } from './prepare.mjs';
import { projectRoot, runtime } from './runtime.mjs';

/** Runs a TypeScript program of the tests on freshly built programs, and ends with its exit code. */
export async function runSource(source, args) {
  await ensurePackages();
  await ensureBuilt();
  const { build: bundle } = await import('esbuild');
  const outfile = join(projectRoot, 'dist', 'test', `${basename(source, '.ts')}.mjs`);
  await bundle({
    absWorkingDir: projectRoot,
    entryPoints: [source],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node26',
    format: 'esm',
    packages: 'external',
  });
  // The desktop's layer starts it from beside itself.
  const guard = 'utility-guard-process.mjs';
  const guardSource = join(projectRoot, 'src/platform/chromium/system', guard);
  await copyFile(guardSource, join(projectRoot, 'dist/test', guard));
  const { status } = spawnSync(runtime(), [outfile, ...args], {
    cwd: projectRoot,
    // The user's own key store keeps nothing of what is tried here.
    env: { ...process.env, WEXA_DESKTOP_KEY_STORE: 'none' },
    stdio: 'inherit',
  });
  process.exitCode = status ?? 1;
}
