import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  existsSync,
  fsyncSync,
  openSync,
  readFileSync,
  writeSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { setAside } from '../database/damage.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Seals texts so that the database alone gives nothing away. */
export interface Vault {
  /** `name` belongs to the text: what was sealed under another name does not open. */
  seal(name: string, text: string): Buffer;
  /** Null when the key is lost, was another one, or the text was changed since. */
  open(name: string, sealed: Buffer): string | null;
}

/** A new key is on disk, for its owner alone, before anything is sealed with it. */
function createKey(file: string): Buffer {
  if (existsSync(file)) setAside(file);
  const key = randomBytes(KEY_BYTES);
  const handle = openSync(file, 'wx', 0o600);
  try {
    writeSync(handle, key);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
  syncFolder(dirname(file));
  return key;
}

/** Makes a new name in a folder last; some systems do not offer it, and do it by themselves. */
function syncFolder(folder: string) {
  try {
    const handle = openSync(folder, 'r');
    fsyncSync(handle);
    closeSync(handle);
  } catch {}
}

/** Nothing when there is none, or what there is opens nothing any more. */
function readKey(file: string): Buffer | undefined {
  if (!existsSync(file)) return undefined;
  const key = readFileSync(file);
  if (key.length !== KEY_BYTES) return undefined;
  chmodSync(file, 0o600);
  return key;
}

/** The key is made when something is first sealed. */
export function createVault(keyFile: string): Vault {
  let known: Buffer | undefined;
  return {
    seal(name, text) {
      const nonce = randomBytes(NONCE_BYTES);
      known ??= readKey(keyFile) ?? createKey(keyFile);
      const cipher = createCipheriv(CIPHER, known, nonce).setAAD(Buffer.from(name));
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    open(name, sealed) {
      try {
        known ??= readKey(keyFile);
        if (!known) return null;
        const tag = sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
        const decipher = createDecipheriv(CIPHER, known, sealed.subarray(0, NONCE_BYTES))
          .setAAD(Buffer.from(name))
          .setAuthTag(tag);
        const body = sealed.subarray(NONCE_BYTES + TAG_BYTES);
        return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8');
      } catch {
        return null;
      }
    },
  };
}
