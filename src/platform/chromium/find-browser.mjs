// Plain JavaScript: the start-up scripts look for the browser before any package is installed.
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import process from 'node:process';

const BROWSERS = {
  linux: [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
  ],
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((name) => {
    const folder = process.env[name];
    return folder
      ? [
          join(folder, 'Google/Chrome/Application/chrome.exe'),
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

/** The browser named by `TESSARY_BROWSER`, one on PATH, or one in its usual place. */
export function findBrowser() {
  if (process.env.TESSARY_BROWSER) return process.env.TESSARY_BROWSER;
  const folders = (process.env.PATH ?? '').split(delimiter);
  const found = (BROWSERS[process.platform] ?? BROWSERS.linux)
    .flatMap((name) => (/[\\/]/.test(name) ? [name] : folders.map((folder) => join(folder, name))))
    .filter(isExecutable);
  return found.find((path) => !isConfined(path)) ?? found[0];
}
