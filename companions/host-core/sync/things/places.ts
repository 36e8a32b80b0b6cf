import { isUtf8 } from 'node:buffer';
import { accessSync, constants, lstatSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFile } from '#node/files';
import type { ConfigSyncHindrance } from '#shared/host';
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

/** The text of a file, or why it can't travel. One in an older encoding would arrive broken. */
export async function readShared(
  path: string,
  maxBytes: number,
): Promise<{ text: string } | { why: ConfigSyncHindrance }> {
  const file = await readRegularFile(path, maxBytes).catch(() => undefined);
  if (file?.isWhole && isUtf8(file.bytes)) return { text: file.bytes.toString() };
  return { why: file && !file.isWhole ? 'tooLong' : 'unreadable' };
}

/** The standing of what is not in its folder. */
export function missingFrom(folder: string): Standing {
  const from = nameOfFolder(folder);
  return from === undefined ? AWAY : { is: 'missing', from };
}
