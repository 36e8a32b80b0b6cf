import { mkdirSync, readlinkSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';

/** Settings that the browser reads at its first start in a folder. */
const FIRST_PREFERENCES = {
  // The system draws the frames: the browser's own could not be taken off.
  browser: { custom_chrome_frame: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
};

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Whether a running browser of this machine keeps the folder: a second one would join it. */
function isTaken(folder: string): boolean {
  try {
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(join(folder, 'SingletonLock'))) ?? [];
    return host === hostname() && isRunning(Number(pid));
  } catch {
    return false;
  }
}

/**
 * The folder for the browser's own files. Two instances of the application may share a user-data
 * folder; each gets a browser folder of its own, the same ones at every start.
 */
export function browserFolder(userData: string): string {
  for (let number = 1; ; number += 1) {
    const folder = join(userData, number === 1 ? 'browser' : `browser-${number}`);
    if (isTaken(folder)) continue;
    mkdirSync(join(folder, 'Default'), { recursive: true });
    try {
      const path = join(folder, 'Default', 'Preferences');
      writeFileSync(path, JSON.stringify(FIRST_PREFERENCES), { flag: 'wx' });
    } catch {
      // Settings of an earlier start are there already.
    }
    return folder;
  }
}
