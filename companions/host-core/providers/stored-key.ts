import {
  chmodSync,
  closeSync,
  existsSync,
  fsyncSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { record } from '#shared/values';
import { setAside } from '../database/damage.ts';

export const KEY_BYTES = 32;

/** The key itself, or the name of the key store's entry that has it. */
export type StoredKey = { key: Buffer } | { entry: string };

/** Nothing when there is none, or what there is opens nothing any more. */
export function readStoredKey(file: string): StoredKey | undefined {
  if (!existsSync(file)) return undefined;
  const content = readFileSync(file);
  if (content.length === KEY_BYTES) {
    chmodSync(file, 0o600);
    return { key: content };
  }
  try {
    const entry = record(JSON.parse(content.toString()))?.keyStoreEntry;
    return typeof entry === 'string' ? { entry } : undefined;
  } catch {
    return undefined;
  }
}

/** Is on disk, for its owner alone, when it returns. */
function write(file: string, content: Buffer | string): void {
  const handle = openSync(file, 'wx', 0o600);
  try {
    writeSync(handle, content as string);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
  syncFolder(dirname(file));
}

/** Makes a new name in a folder last; some systems do not offer it, and do it by themselves. */
function syncFolder(folder: string) {
  try {
    const handle = openSync(folder, 'r');
    fsyncSync(handle);
    closeSync(handle);
  } catch {}
}

/** Writes the key. A present file, which opens nothing, is kept under another name. */
export function writeKey(file: string, key: Buffer): void {
  if (existsSync(file)) setAside(file);
  write(file, key);
}

/** From now on, the file only names the entry. */
export function replaceKeyByEntry(file: string, entry: string): void {
  const next = `${file}.next`;
  rmSync(next, { force: true });
  write(next, JSON.stringify({ keyStoreEntry: entry }));
  renameSync(next, file);
  syncFolder(dirname(file));
}
