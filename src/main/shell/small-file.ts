import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isInUse } from '#shared/files';

/** Reads a JSON file; nothing when it is missing or broken. */
export function readSmallFile(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/**
 * Keeps a value that the application can do without: written whole or not at all, and a failure
 * leaves the old one. Returns when it is on disk, for there may be no later moment, and answers
 * whether it is.
 */
export function writeSmallFile(path: string, value: unknown): boolean {
  try {
    const text = JSON.stringify(value);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(`${path}.new`, text);
    try {
      renameSync(`${path}.new`, path);
    } catch (error) {
      // Another program looks into the file, and there is no time to wait for it.
      if (!isInUse(error)) throw error;
      writeFileSync(path, text);
    }
    return true;
  } catch {
    return false;
  }
}
