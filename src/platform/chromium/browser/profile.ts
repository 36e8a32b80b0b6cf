import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, readlink, rm, unlink } from 'node:fs/promises';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { setTimeout as sleep } from 'node:timers/promises';
import { CodedError } from '#shared/errors';
import { isInUse } from '#shared/files';
import type { ProxyRules } from '../../contract/sessions.ts';
import { isConfined } from '../find-browser.mjs';
import { DOMAIN } from '../page/files.ts';

/** How the folders of profiles begin that last no longer than the application. */
export const PASSING = 'passing-';

/** The profile of the application's own documents. All others there have profiles of their own. */
export const OWN_PROFILE = 'Default';

/** How long a browser may take to end after its application. */
const END_TIMEOUT_MS = 4_000;

/**
 * The folder in which the browser notes the address of every page, whatever becomes of its profile.
 */
const VISITS = 'segmentation_platform';

const ALLOWED = 1;
const BLOCKED = 2;
const DEVICES_AND_SERVICES = [
  'bluetooth_guard',
  'clipboard',
  'file_system_write_guard',
  'geolocation',
  'hid_guard',
  'idle_detection',
  'local_fonts',
  'local_network',
  'local_network_access',
  'loopback_network',
  'media_stream_camera',
  'media_stream_mic',
  'midi_sysex',
  'notifications',
  'serial_guard',
  'usb_guard',
  'window_placement',
];

const SCHEMES_OF_PAGES = [
  'http',
  'https',
  'file',
  'data',
  'blob',
  'about',
  'chrome',
  // What the browser prints, and some documents, it shows by parts of its own.
  'chrome-untrusted',
  'chrome-extension',
  'devtools',
];

const PREFERENCES = {
  // The system draws the frames: the browser's own could not be taken off.
  browser: { custom_chrome_frame: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
  // The browser would tell of a saved file where a window has no place for that.
  download_bubble: { partial_view_enabled: false },
  // Else the browser writes down what is typed into forms, and offers it in a menu of its own.
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // Nobody is asked about these either.
  hardware: { screen_capture_enabled: false },
  custom_handlers: { enabled: false },
  // The browser would lay its offer over the page, and send the page's text to a service.
  translate: { enabled: false },
  // A page that may reach no other host would reach them by hints to connect early.
  net: { network_prediction_options: 2 },
  // All others start a program. The browser would ask about that over the page, also for a frame in it.
  policy: { url_blocklist: ['*'], url_allowlist: SCHEMES_OF_PAGES.map((scheme) => `${scheme}:*`) },
  profile: {
    // Requests for devices that the application does not allow are refused, without a question.
    default_content_setting_values: Object.fromEntries(
      DEVICES_AND_SERVICES.map((name) => [name, BLOCKED]),
    ),
  },
};

/** Asked later, the browser would allow it in whichever profile was used last. */
const OWN_PERMISSIONS = {
  content_settings: {
    exceptions: { notifications: { [`https://[*.]${DOMAIN},*`]: { setting: ALLOWED } } },
  },
};

function proxyPreferences(proxy: ProxyRules): object {
  if (proxy.mode !== 'custom') return { mode: proxy.mode };
  const { protocol, host } = new URL(proxy.rules);
  const scheme = protocol.startsWith('socks') ? 'socks5:' : protocol;
  return { mode: 'fixed_servers', server: `${scheme}//${host}`, bypass_list: proxy.bypass };
}

/** Whether somebody takes messages for the browser that keeps the folder. */
async function answers(folder: string): Promise<boolean> {
  const socket = connect(readlinkSync(join(folder, 'SingletonSocket')));
  try {
    await once(socket, 'connect');
    return true;
  } finally {
    socket.destroy();
  }
}

/** A browser in a box of its own keeps its socket there, but Linux tells what it was started with. */
async function isStartedWith(folder: string, pid: string): Promise<boolean> {
  return (await readFile(`/proc/${pid}/cmdline`, 'utf8')).includes(`--user-data-dir=${folder}\0`);
}

/**
 * Whether a browser of Windows keeps the folder. It holds this file open as long as it runs, so that
 * nobody can remove it; it tells no number.
 */
const isHeldOnWindows = (folder: string): Promise<boolean> =>
  unlink(join(folder, 'lockfile')).then(() => false, isInUse);

/** A running browser that keeps the folder of its files. */
interface Keeper {
  pid?: number;
}

/**
 * The running browser that keeps the folder: a second one would join it. The lock alone says little:
 * after a loss of power it is still there, and its number may be any other program's.
 */
async function keeperOf(folder: string): Promise<Keeper | undefined> {
  const path = join(folder, 'SingletonLock');
  const lock = await readlink(path).catch(() => undefined);
  if (lock === undefined) return (await isHeldOnWindows(folder)) ? {} : undefined;
  const pid = lock.slice(lock.lastIndexOf('-') + 1);
  const signs = [answers(folder), isStartedWith(folder, pid)];
  const isKept = await Promise.all(signs.map((sign) => sign.catch(() => false)));
  if (isKept.includes(true)) return { pid: Number(pid) };
  // A browser that finds the lock would end that other program, or refuse to start.
  await rm(path, { force: true });
  return undefined;
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The browser has just ended by itself.
  }
}

/**
 * Waits for the browser of an application that was killed: what the user has typed and arranged is in
 * its folder. One that hangs is killed, unless it may belong to another instance.
 */
export async function freeFolder(folder: string, mayKill: boolean): Promise<void> {
  const start = performance.now();
  for (let keeper = await keeperOf(folder); keeper; keeper = await keeperOf(folder)) {
    const waited = performance.now() - start;
    if (waited > END_TIMEOUT_MS * (mayKill ? 2 : 1)) {
      throw new CodedError('BROWSER_FAILED', 'an earlier browser still uses the folder');
    }
    if (waited > END_TIMEOUT_MS && keeper.pid) kill(keeper.pid);
    await sleep(50);
  }
  for (const name of readdirSync(folder)) {
    const isPassing = name.startsWith(PASSING) || name === VISITS;
    if (isPassing) rmSync(join(folder, name), { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Settles the settings of a profile that the browser has not opened yet. */
export function prepareProfile(folder: string, profile: string, proxy: ProxyRules): void {
  const path = join(folder, profile, 'Preferences');
  let known: Record<string, object> = {};
  try {
    known = JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    mkdirSync(join(folder, profile), { recursive: true });
  }
  const preferences = {
    ...known,
    ...PREFERENCES,
    browser: { ...known.browser, ...PREFERENCES.browser },
    profile: {
      ...known.profile,
      ...PREFERENCES.profile,
      ...(profile === OWN_PROFILE && OWN_PERMISSIONS),
    },
    proxy: proxyPreferences(proxy),
  };
  writeFileSync(path, JSON.stringify(preferences));
}

/** The folder for the browser's own files. */
export function browserFolder(userData: string, browser: string): string {
  const mark = createHash('sha256').update(userData).digest('hex').slice(0, 16);
  const base = isConfined(browser)
    ? join(homedir(), 'snap', 'chromium', 'common', `desktop-${mark}`)
    : userData;
  const folder = join(base, 'browser');
  mkdirSync(folder, { recursive: true });
  return folder;
}
