import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { chmodSync, closeSync, fsyncSync, openSync, readFileSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';
import { CodedError, messageOf } from '#shared/errors';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Seals texts so that the database alone gives nothing away. */
export interface Vault {
  /** `name` belongs to the text: what was sealed under another name does not open. */
  seal(name: string, text: string): Buffer;
  /** Fails when the text was sealed with another key, or was changed since. */
  open(name: string, sealed: Buffer): string;
}

/** A new key is on disk, for its owner alone, before anything is sealed with it. */
function createKey(file: string): Buffer {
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

function readKey(file: string): Buffer {
  let key: Buffer;
  try {
    key = readFileSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return createKey(file);
    throw error;
  }
  if (key.length !== KEY_BYTES) throw new Error(`${file} is no key`);
  chmodSync(file, 0o600);
  return key;
}

/** The key is read, or made, when it is first needed. */
export function createVault(keyFile: string): Vault {
  let known: Buffer | undefined;
  const key = () => {
    known ??= readKey(keyFile);
    return known;
  };
  return {
    seal(name, text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key(), nonce).setAAD(Buffer.from(name));
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    open(name, sealed) {
      try {
        const tag = sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
        const decipher = createDecipheriv(CIPHER, key(), sealed.subarray(0, NONCE_BYTES))
          .setAAD(Buffer.from(name))
          .setAuthTag(tag);
        const body = sealed.subarray(NONCE_BYTES + TAG_BYTES);
        return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8');
      } catch (error) {
        throw new CodedError(
          'INTERNAL',
          `a stored secret cannot be opened (${messageOf(error)}); enter it again`,
        );
      }
    },
  };
}
