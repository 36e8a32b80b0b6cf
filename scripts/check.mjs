// The fast part of the tests: format and lint, types, import directions, unused code.
// With --fix, formats and mends what can be mended.
import { spawn } from 'node:child_process';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { ensurePackages } from './prepare.mjs';
import { projectRoot, runtime } from './runtime.mjs';

/** Node.js runs the tools' own scripts: a command shell would part the project's path at its blanks. */
const BIOME = 'node_modules/@biomejs/biome/bin/biome';
const TSC = 'node_modules/typescript/bin/tsc';
const KNIP = 'node_modules/knip/bin/knip.js';

const CHECKS = {
  'format and lint': [BIOME, 'check', '--error-on-warnings'],
  'types of the programs': [TSC, '-p', 'tsconfig.node.json'],
  'types of the pages': [TSC, '-p', 'tsconfig.page.json'],
  'types of the pages in tests': [TSC, '-p', 'tsconfig.page-tests.json'],
  'import directions': ['scripts/directions.mjs'],
  'translated texts': ['scripts/texts.mjs'],
  'translated release notes': ['scripts/release-notes.mjs'],
  'unused code': [KNIP, '--no-progress'],
};

function run(command) {
  return new Promise((resolve) => {
    const child = spawn(runtime(), command, {
      cwd: projectRoot,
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
  await ensurePackages();
  if (process.argv.includes('--fix')) {
    console.log((await run([BIOME, 'check', '--write'])).output);
  } else if (!(await check())) process.exitCode = 1;
}
