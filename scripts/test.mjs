// Everything that must hold before a change lands: the checks, the unit tests, and the tests that
// start the real programs. Arguments go to the test runner: `npm test -- outbox`.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { ensureBuilt } from './build.mjs';
import { check } from './check.mjs';
import { ensureBrowser, ensurePackages, ensurePrograms, installPrograms } from './prepare.mjs';
import { projectRoot, runtime } from './runtime.mjs';

/** Programs that some tests talk to. Without one, its tests are skipped. */
const PARTNERS = {
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  'dbus-daemon': 'dbus',
  'espeak-ng': 'espeak-ng',
  pocketsphinx_continuous: 'pocketsphinx pocketsphinx-en-us',
  pulseaudio: 'pulseaudio',
  ssh: 'openssh-client',
  sshd: 'openssh-server',
  curl: 'curl',
  openssl: 'openssl',
  python3: 'python3',
};

process.env.TESSARY_BROWSER = await ensureBrowser();
await ensurePackages();

const only = process.argv.slice(2);
if (only.length === 0 && process.platform === 'linux') {
  await ensurePrograms({ git: 'git' });
  const missing = await installPrograms('programs for tests', PARTNERS);
  if (missing.length > 0) console.log(`Some tests are skipped without ${missing.join(', ')}.`);
}
const checked = only.length > 0 || (await check());
await ensureBuilt();

const folder = mkdtempSync(join(tmpdir(), 'tessary-test-'));
const report = join(folder, 'report.json');
const { status } = spawnSync(
  runtime(),
  [
    join(projectRoot, 'node_modules/vitest/vitest.mjs'),
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
    ...only,
  ],
  { cwd: projectRoot, stdio: 'inherit' },
);
const { numPassedTests = 0, numFailedTests = 0 } = JSON.parse(readFileSync(report, 'utf8'));
rmSync(folder, { recursive: true, force: true });
console.log(`${numPassedTests} passed, ${numFailedTests} failed`);
process.exitCode = checked && status === 0 ? 0 : 1;
