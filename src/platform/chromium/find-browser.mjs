// Plain JavaScript: the start-up scripts look for the browser before any package is installed.
import { execFileSync } from 'node:child_process';
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import process from 'node:process';

/** The oldest version with which the tests of `test/platform` were seen to pass. */
export const OLDEST_BROWSER = 150;

const BROWSERS = {
  linux: [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
  ],
  darwin: ['/Applications', join(homedir(), 'Applications')].flatMap((folder) =>
    ['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) =>
      join(folder, `${name}.app/Contents/MacOS/${name}`),
    ),
  ),
  win32: ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((name) => {
    const folder = process.env[name];
    return folder
      ? [
          join(folder, 'Google/Chrome/Application/chrome.exe'),
          join(folder, 'Chromium/Application/chrome.exe'),
          join(folder, 'Microsoft/Edge/Application/msedge.exe'),
        ]
      : [];
  }),
};

function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Whether the browser is packed so that it reaches only a few of the user's folders. */
export function isConfined(path) {
  try {
    if (/\/snap$/.test(realpathSync(path))) return true;
    return statSync(path).size < 4096 && readFileSync(path, 'utf8').includes('/snap/bin/');
  } catch {
    return false;
  }
}

const MAC_IDENTIFIERS = {
  'Google Chrome': 'com.google.chrome',
  Chromium: 'org.chromium.chromium',
  'Microsoft Edge': 'com.microsoft.edgemac',
};

/**
 * Whether macOS opens links with the browser. It would hand them, and clicks on the browser's icon, to
 * the copy that runs for the application.
 */
function isDefaultOnMac(path) {
  if (process.platform !== 'darwin') return false;
  try {
    const list = 'com.apple.LaunchServices/com.apple.launchservices.secure';
    const handlers = execFileSync('defaults', ['read', list, 'LSHandlers'], {
      encoding: 'utf8',
      timeout: 2_000,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const [, identifier = ''] =
      /LSHandlerRoleAll = "?([^";]+)"?;[^}]*LSHandlerURLScheme = https;/.exec(handlers) ?? [];
    return identifier.toLowerCase() === MAC_IDENTIFIERS[basename(path)];
  } catch {
    return false;
  }
}

/** The browser named by `TESSARY_BROWSER`, one on PATH, or one in its usual place. */
export function findBrowser() {
  if (process.env.TESSARY_BROWSER) return process.env.TESSARY_BROWSER;
  const folders = (process.env.PATH ?? '').split(delimiter);
  const found = (BROWSERS[process.platform] ?? BROWSERS.linux)
    .flatMap((name) => (/[\\/]/.test(name) ? [name] : folders.map((folder) => join(folder, name))))
    .filter(isExecutable);
  const free = found.filter((path) => !isConfined(path));
  return (free.length > 1 && free.find((path) => !isDefaultOnMac(path))) || free[0] || found[0];
}
