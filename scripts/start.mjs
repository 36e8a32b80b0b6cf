// Opens the application from its sources: installs what is missing, builds, starts the development
// service and then the application itself. Without a display it shows the same road in the
// terminal.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { ensureBuilt } from './build.mjs';
import { ensureBrowser, ensurePackages } from './prepare.mjs';
import { giveUp, projectRoot, runtime, TRUST, userEnvironment } from './runtime.mjs';

const browser = await ensureBrowser();
await ensurePackages();
await ensureBuilt();

const dataDir = process.env.WEXA_DESKTOP_DATA_DIR || join(homedir(), '.wexa-desktop-dev');

/** The service says where it listens in its first line, and ends with its standard input. */
function startService() {
  return new Promise((resolve, reject) => {
    const service = spawn(
      runtime(),
      [join(projectRoot, 'dist/companions/service.mjs'), '--data-dir', join(dataDir, 'service')],
      {
        stdio: ['pipe', 'pipe', 'inherit'],
        // The terminal's Ctrl+C is not for the service: running turns still talk to their model.
        detached: process.platform !== 'win32',
      },
    );
    service.once('error', reject);
    service.once('exit', (code) =>
      reject(new Error(`The development service ended at its start (${code}).`)),
    );
    service.stdout.once('data', (line) => resolve(JSON.parse(line)));
  });
}

/** The page that plays the phone; it is there once the application offers a code. */
async function phoneAddress() {
  const server = createServer();
  await new Promise((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address();
  await new Promise((closed) => server.close(closed));
  return `http://127.0.0.1:${port}/${randomUUID()}`;
}

/** Whether this is one of the runs in src/probes, which need nobody. */
const isAutomated = Object.entries(process.env).some(
  ([name, value]) => /^WEXA_DESKTOP_(?:\w+_PROBE|CAPTURE)$/.test(name) && value === '1',
);
const hasCertificates = process.platform !== 'linux' || existsSync('/etc/ssl/certs');
const hasDisplay =
  process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
const showsInTerminal = !hasDisplay && !isAutomated;
console.log(
  showsInTerminal
    ? 'There is no display, so this shows in the terminal what the window would.\n'
    : 'Starting. The window opens in a moment.',
);

const { url, keyFile, accountFile } = await startService().catch((error) => giveUp(error.message));
const phone = await phoneAddress();
if (!isAutomated) console.log(`To play a phone that is connected, open ${phone}`);
/** The application ends with this code when it wants to be started again. */
const RELAUNCH_CODE = 75;
let application;
function startApplication() {
  application = spawn(runtime(), [join(projectRoot, 'dist/main/main.mjs')], {
    stdio: 'inherit',
    env: {
      // As the starters of the packages do. Where the system has none, Node.js would complain of it.
      ...(hasCertificates && { [TRUST]: '1' }),
      ...userEnvironment(),
      WEXA_DESKTOP_DEV: '1',
      TESSARY_BROWSER: browser,
      TESSARY_SERVICE_URL: url,
      TESSARY_SERVICE_KEY_FILE: keyFile,
      TESSARY_SERVICE_ACCOUNT_FILE: accountFile,
      TESSARY_PHONE_CONNECTOR: JSON.stringify([
        join(projectRoot, 'dist/companions/phone-connector.mjs'),
        '--address',
        phone,
      ]),
      TESSARY_RELAUNCH_CODE: String(RELAUNCH_CODE),
      ...(showsInTerminal && { TESSARY_TERMINAL_ROAD: '1' }),
    },
  });
  application.once('exit', (code, signal) => {
    if (code === RELAUNCH_CODE) {
      startApplication();
      return;
    }
    if (showsInTerminal) {
      console.log('\nTo open the window, run "npm start" where DISPLAY or WAYLAND_DISPLAY is set.');
    }
    process.exit(signal ? 1 : (code ?? 0));
  });
}
startApplication();
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    // On Windows the console tells all its programs by itself, and every signal sent there kills.
    if (process.platform !== 'win32') application.kill(signal);
  });
}
