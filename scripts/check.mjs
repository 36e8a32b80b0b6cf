// The fast part of the tests: format and lint, types, import directions, unused code.
// With --fix, formats and mends what can be mended.
import { spawn } from 'node:child_process';
import { isAbsolute, join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { ensurePackages, projectRoot } from './prepare.mjs';

const CHECKS = {
  'format and lint': ['biome', 'check', '--error-on-warnings'],
  'types of the programs': ['tsc', '-p', 'tsconfig.node.json'],
  'types of the pages': ['tsc', '-p', 'tsconfig.page.json'],
  'types of the pages in tests': ['tsc', '-p', 'tsconfig.page-tests.json'],
  'import directions': [process.execPath, 'scripts/directions.mjs'],
  'translated texts': [process.execPath, 'scripts/texts.mjs'],
  'translated release notes': [process.execPath, 'scripts/release-notes.mjs'],
  'unused code': ['knip', '--no-progress'],
};

function run([tool, ...args]) {
  return new Promise((resolve) => {
    const command = isAbsolute(tool) ? tool : join(projectRoot, 'node_modules', '.bin', tool);
    const child = spawn(command, args, {
      cwd: projectRoot,
      shell: process.platform === 'win32',
      env: { ...process.env, FORCE_COLOR: process.stdout.isTTY ? '1' : '0' },
    });
    let output = '';
    child.stdout.on('data', (chunk) => (output += chunk));
    child.stderr.on('data', (chunk) => (output += chunk));
    child.on('error', (error) => resolve({ passed: false, output: String(error) }));
    child.on('close', (code) => resolve({ passed: code === 0, output }));
  });
}

/** True when every check passed. */
export async function check() {
  const results = await Promise.all(
    Object.entries(CHECKS).map(async ([name, command]) => ({ name, ...(await run(command)) })),
  );
  for (const { name, passed, output } of results) {
    console.log(`${passed ? '✓' : '✗'} ${name}`);
    if (!passed) console.log(output);
  }
  return results.every(({ passed }) => passed);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  ensurePackages();
  if (process.argv.includes('--fix')) {
    console.log((await run(['biome', 'check', '--write'])).output);
  } else if (!(await check())) process.exitCode = 1;
}
