import { chmodSync, mkdirSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';

/** Everything that the application keeps for its user, apart from the browser's own files. */
const INSTALLATION_DATA_DIR_NAME = '.wexa-desktop';
const DEVELOPMENT_DATA_DIR_NAME = '.wexa-desktop-dev';

export interface DataDirOptions {
  /** `WEXA_DESKTOP_DATA_DIR`; a blank one counts as none. */
  override: string | undefined;
  development: boolean;
  home: string;
}

/** The data folder, absolute. A relative override counts from the working folder. */
export function resolveDataDir({ override, development, home }: DataDirOptions): string {
  const named = override?.trim();
  return resolve(
    named || join(home, development ? DEVELOPMENT_DATA_DIR_NAME : INSTALLATION_DATA_DIR_NAME),
  );
}

const OTHERS = 0o077;
/** Folders that all users write to, such as the system's temporary one. */
const IS_SHARED = 0o1000;

/** Makes a folder that no other user can look into, also when it was open to them before. */
export function ensurePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  const { mode } = statSync(path);
  if ((mode & OTHERS) === 0 || mode & IS_SHARED) return;
  try {
    chmodSync(path, mode & ~OTHERS);
  } catch {
    // Another user's folder, or a file system without rights.
  }
}
