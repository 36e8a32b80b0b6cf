import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import type { ProxyRules } from '../../contract/sessions.ts';
import { isConfined } from '../find-browser.mjs';

/** How the folders of profiles begin that last no longer than the application. */
export const PASSING = 'passing-';

const BLOCKED = 2;
const DEVICES_AND_SERVICES = [
  'bluetooth_guard',
  'clipboard',
  'file_system_write_guard',
  'geolocation',
  'hid_guard',
  'idle_detection',
  'media_stream_camera',
  'media_stream_mic',
  'midi_sysex',
  'notifications',
  'serial_guard',
  'usb_guard',
  'window_placement',
];

const PREFERENCES = {
  // The system draws the frames: the browser's own could not be taken off.
  browser: { custom_chrome_frame: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
  profile: {
    // Nobody is asked: what the application does not allow is refused.
    default_content_setting_values: Object.fromEntries(
      DEVICES_AND_SERVICES.map((name) => [name, BLOCKED]),
    ),
  },
};

function proxyPreferences(proxy: ProxyRules): object {
  if (proxy.mode !== 'custom') return { mode: proxy.mode };
  const { protocol, host } = new URL(proxy.rules);
  const scheme = protocol.startsWith('socks') ? 'socks5:' : protocol;
  return { mode: 'fixed_servers', server: `${scheme}//${host}`, bypass_list: proxy.bypass };
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Whether a running browser of this machine keeps the folder: a second one would join it. */
export function isTaken(folder: string): boolean {
  try {
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(join(folder, 'SingletonLock'))) ?? [];
    return host === hostname() && isRunning(Number(pid));
  } catch {
    return false;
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
    profile: { ...known.profile, ...PREFERENCES.profile },
    proxy: proxyPreferences(proxy),
  };
  writeFileSync(path, JSON.stringify(preferences));
}

/**
 * The folder for the browser's own files. Two instances of the application may share a user-data
 * folder; each gets a browser folder of its own, the same ones at every start.
 */
export function browserFolder(userData: string, browser: string): string {
  const mark = createHash('sha256').update(userData).digest('hex').slice(0, 16);
  const base = isConfined(browser)
    ? join(homedir(), 'snap', 'chromium', 'common', `desktop-${mark}`)
    : userData;
  for (let number = 1; ; number += 1) {
    const folder = join(base, number === 1 ? 'browser' : `browser-${number}`);
    if (isTaken(folder)) continue;
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) {
      if (name.startsWith(PASSING)) rmSync(join(folder, name), { recursive: true, force: true });
    }
    return folder;
  }
}
