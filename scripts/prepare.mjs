// Brings a fresh machine to the point where the application builds and runs: the packages of the
// lock file, and a browser to show windows in. Works with Node.js alone.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import process from 'node:process';
import { findBrowser } from '../src/platform/chromium/find-browser.mjs';
import { giveUp, projectRoot, runtime, userEnvironment } from './runtime.mjs';
import { step } from './steps.mjs';

const LOCK = join(projectRoot, 'package-lock.json');
const STAMP = join(projectRoot, 'node_modules', '.installed-lock');

/** Runs a command line quietly, and answers whether it went well. What it said is shown if not. */
function run(command) {
  return new Promise((resolve) => {
    const child = spawn(command, {
      cwd: projectRoot,
      env: userEnvironment(),
      shell: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    child.stdout.on('data', (chunk) => (output += chunk));
    child.stderr.on('data', (chunk) => (output += chunk));
    child.on('error', (error) => resolve({ done: false, output: String(error) }));
    child.on('close', (code) => resolve({ done: code === 0, output }));
  });
}

/** Tells how many packages are there of those that every system gets. */
function countPackages(lock) {
  const files = Object.entries(JSON.parse(lock).packages)
    .filter(([folder, { os, cpu, optional }]) => folder && !os && !cpu && !optional)
    .map(([folder]) => join(projectRoot, folder, 'package.json'));
  return () => {
    const there = files.filter((file) => existsSync(file)).length;
    return there < files.length ? `${there} of ${files.length}` : 'unpacking';
  };
}

const isDebian = existsSync('/etc/debian_version');

/** The package of a library that our Node.js needs, and a minimal Debian lacks. */
const LIBRARY = 'libatomic1';
const lacksLibrary = () => isDebian && spawnSync('dpkg', ['--status', LIBRARY]).status !== 0;

/** Installs it where that can be done, or names it. */
async function ensureLibrary() {
  if (!lacksLibrary()) return;
  if (!canInstall()) giveUp(`Our Node.js needs a library. As root: apt-get install ${LIBRARY}`);
  await install('a library for Node.js', LIBRARY);
}

async function ensureRuntimeStarts() {
  const start = () => spawnSync(runtime(), ['--version'], { encoding: 'utf8' });
  let { status, stderr } = start();
  if (status !== 0) {
    await ensureLibrary();
    ({ status, stderr } = start());
  }
  if (status === 0) return;
  console.error(stderr);
  giveUp('The Node.js of this application does not start. It says why above.');
}

/**
 * Installs the packages of the lock file unless exactly these are there already, and sees to it that
 * the runtime among them starts.
 */
export async function ensurePackages() {
  await installPackages();
  await ensureRuntimeStarts();
}

async function installPackages() {
  const lock = readFileSync(LOCK);
  const hash = createHash('sha256').update(lock).digest('hex');
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === hash) return;
  // First: nobody should wait for the packages to hear that something else is missing.
  await ensureLibrary();
  // No package has to build or fetch anything: what they need for each system lies in them. Without
  // a network, npm would be silent for a minute and a half.
  const { done, output } = await step(
    'Installing packages, which happens once',
    run(
      'npm ci --ignore-scripts --no-audit --no-fund --loglevel=error --fetch-retry-mintimeout=1000 --fetch-retry-maxtimeout=5000',
    ),
    countPackages(lock),
  );
  if (!done) {
    console.error(output);
    giveUp('The packages could not be installed; npm says why above. Then run this again.');
  }
  if (process.platform === 'win32') {
    // npm would run these scripts on our Node.js, and Windows replaces no program that runs.
    for (const name of ['node', 'node.cmd', 'node.ps1']) {
      rmSync(join(projectRoot, 'node_modules', '.bin', name), { force: true });
    }
  }
  writeFileSync(STAMP, hash);
}

/** Debian, and somebody who may install there. */
const canInstall = () => isDebian && process.getuid?.() === 0;

async function install(title, packages) {
  // Where the lists can't be fetched, neither can the packages, and trying again takes minutes. Another
  // program that is installing something just now will be done.
  const { output } = await step(
    `Installing ${title}, which happens once`,
    run(
      `apt-get update -qq -o APT::Update::Error-Mode=any || retries=0
      apt-get install -y -qq -o Acquire::Retries=\${retries:-3} -o DPkg::Lock::Timeout=300 --no-install-recommends ${packages}`,
    ),
  );
  // One line says enough of all the files that can't be fetched.
  return output.replace(/^(E: Failed to fetch .*\n)+/gm, '$1');
}

/**
 * Installs programs that are missing, where that can be done, and names those that still are. Takes
 * them by their names, with the Debian packages that have them.
 */
export async function installPrograms(title, programs) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const missing = () =>
    Object.keys(programs).filter(
      (name) => !folders.some((folder) => existsSync(join(folder, name))),
    );
  const packages = missing().map((name) => programs[name]);
  if (packages.length > 0 && canInstall()) await install(title, packages.join(' '));
  return missing();
}

/** The same for programs without which nothing goes on. */
export async function ensurePrograms(programs) {
  const missing = await installPrograms('tools', programs);
  if (missing.length > 0) giveUp(`This needs ${missing.join(', ')}, which Debian's packages have.`);
}

/**
 * Finds the browser; on Debian and as root, installs one that is missing. Works before there are any
 * packages, which take long.
 */
export async function ensureBrowser() {
  const found = findBrowser();
  if (found) return found;
  if (canInstall()) {
    // Some systems let an ordinary user start it only with its sandbox.
    const output = await install('Chromium', 'chromium chromium-sandbox');
    const installed = findBrowser();
    if (installed) return installed;
    console.error(output);
    giveUp('Chromium could not be installed; apt says why above. Chrome and Edge do as well.');
  }
  const packages = lacksLibrary() ? `chromium ${LIBRARY}` : 'chromium';
  return giveUp(
    `No browser found. Install Chromium, Chrome or Edge, or name one in TESSARY_BROWSER.${
      isDebian ? ` As root: apt-get install ${packages}` : ''
    }`,
  );
}
