// Brings a fresh machine to the point where the application builds and runs: the packages of the
// lock file, and a browser to show windows in. Works with Node.js alone.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { findBrowser } from '../src/platform/chromium/find-browser.mjs';

export const projectRoot = fileURLToPath(new URL('..', import.meta.url));

const STAMP = join(projectRoot, 'node_modules', '.installed-lock');

function run(command, args) {
  const { status, error } = spawnSync(command, args, {
    cwd: projectRoot,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  return !error && status === 0;
}

/** A start that cannot go on says why in a sentence; where in the code is nobody's concern. */
export function giveUp(reason) {
  console.error(`\n${reason}`);
  process.exit(1);
}

/** Installs the packages of the lock file unless exactly these are there already. */
export function ensurePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(projectRoot, 'package-lock.json')))
    .digest('hex');
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === lock) return;
  console.log('Installing packages. This takes about a minute, and happens once…');
  if (!run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'])) {
    giveUp('The packages could not be installed; npm says why above. Then run this again.');
  }
  writeFileSync(STAMP, lock);
}

/** Finds the browser; on Debian and as root, installs one that is missing. */
export function ensureBrowser() {
  const found = findBrowser();
  if (found) return found;
  if (existsSync('/etc/debian_version') && process.getuid?.() === 0) {
    console.log('Installing Chromium. This takes a minute or two, and happens once…');
    run('apt-get', ['update', '-qq']);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium']);
    const installed = findBrowser();
    if (installed) return installed;
  }
  return giveUp(
    'No browser found. Install Chromium, Chrome or Edge, or name one in TESSARY_BROWSER.',
  );
}
