import { accessSync, constants, lstatSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { AWAY, type Standing } from './things.ts';

/** Another folder in the place of this one has another name. Nothing for one that can't be read. */
export function nameOfFolder(path: string): string | undefined {
  try {
    accessSync(path, constants.R_OK | constants.X_OK);
    const { ino, birthtimeNs } = statSync(path, { bigint: true });
    return `${ino}-${birthtimeNs}`;
  } catch {
    return undefined;
  }
}

/**
 * Whether something lies there, be it a link that leads nowhere. What can't be looked at may well be
 * there.
 */
export function isSomethingAt(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOTDIR';
  }
}

/**
 * Whether something lies in a folder under another name than this one, which leads to it all the same.
 * Windows and macOS care for no capitals, and macOS not for the way in which "ü" is written.
 */
export async function isOtherName(folder: string, name: string): Promise<boolean> {
  return isSomethingAt(join(folder, name)) && !(await readdir(folder)).includes(name);
}

/** The standing of what is not in its folder. */
export function missingFrom(folder: string): Standing {
  const from = nameOfFolder(folder);
  return from === undefined ? AWAY : { is: 'missing', from };
}
