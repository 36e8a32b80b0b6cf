import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { CodedError } from '#shared/errors';
import type { KeyStore } from './key-store.ts';
import { KEY_BYTES, readStoredKey, replaceKeyByEntry, writeKey } from './stored-key.ts';

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The start has other things to do than to put a key elsewhere. */
const MOVING_DELAY_MS = 5000;
/** At first, requests wait this long for a key store that has the key. */
const OPENING_MS = 3000;
/** A key store that could not be opened is asked again after this time, when a secret is wanted. */
const RETRY_MS = 15_000;

/**
 * Seals texts so that the database alone gives nothing away. The key lies in the system's key store
 * where there is one that works, else in a file. While the key store cannot be opened, sealing and
 * opening fail with "KEY_STORE_CLOSED", and everything stays as it is.
 */
export interface Sealer {
  /** `name` belongs to the text: what was sealed under another name does not open. */
  seal(name: string, text: string): Buffer;
  /** Null when the key is lost, was another one, or the text was changed since. */
  open(name: string, sealed: Buffer): string | null;
  /** Whether a text opens, or may do so once the key store does. */
  mayOpen(name: string, sealed: Buffer): boolean;
  /** Settles when the key store has answered, or not in time. Nothing when nobody has to wait. */
  opening(): Promise<void> | undefined;
}

const closed = () =>
  new CodedError('KEY_STORE_CLOSED', "the system's key store is locked or does not answer");

/** The key is made when something is first sealed. */
export function createSealer(keyFile: string, keyStore?: KeyStore): Sealer {
  let known: Buffer | undefined;
  /** The key store is open, and has the key no more. */
  let isLost = false;
  /** The last question to the key store. */
  let asked: { at: number; isOver: boolean } | undefined;
  let opening: Promise<void> | undefined;

  async function askForKey(entry: string): Promise<void> {
    const question = { at: performance.now(), isOver: false };
    asked = question;
    try {
      const value = await keyStore?.read(entry);
      const key = value && Buffer.from(value, 'base64');
      if (key && key.length === KEY_BYTES) known ??= key;
      else if (value !== undefined) isLost = true;
    } catch {
      // The key store stays closed for now.
    } finally {
      question.isOver = true;
    }
  }

  /** A key that lies in a file moves when there is a key store that works. */
  async function moveToKeyStore(key: Buffer): Promise<void> {
    if (!keyStore) return;
    await new Promise((resolve) => setTimeout(resolve, MOVING_DELAY_MS).unref());
    const entry = `Key of stored secrets ${randomUUID()}`;
    try {
      await keyStore.keep(entry, key.toString('base64'));
      const stored = readStoredKey(keyFile);
      const isSame = stored !== undefined && 'key' in stored && stored.key.equals(key);
      if (isSame) replaceKeyByEntry(keyFile, entry);
    } catch {
      // The file does as well.
    }
  }

  function key(): Buffer | undefined {
    if (known || isLost) return known;
    const stored = readStoredKey(keyFile);
    if (!stored) return undefined;
    if ('key' in stored) {
      known = stored.key;
      return known;
    }
    if (!asked || (asked.isOver && performance.now() - asked.at > RETRY_MS)) {
      void askForKey(stored.entry);
    }
    throw closed();
  }

  function createKey(): Buffer {
    known = randomBytes(KEY_BYTES);
    writeKey(keyFile, known);
    void moveToKeyStore(known);
    return known;
  }

  function open(name: string, sealed: Buffer): string | null {
    const present = key();
    if (!present) return null;
    try {
      const tag = sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(CIPHER, present, sealed.subarray(0, NONCE_BYTES))
        .setAAD(Buffer.from(name))
        .setAuthTag(tag);
      const body = sealed.subarray(NONCE_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8');
    } catch {
      return null;
    }
  }

  const stored = readStoredKey(keyFile);
  if (stored && 'key' in stored) void moveToKeyStore(stored.key);
  else if (stored) {
    const late = new Promise<void>((resolve) => setTimeout(resolve, OPENING_MS).unref());
    opening = Promise.race([askForKey(stored.entry), late]).then(() => {
      opening = undefined;
    });
  }

  return {
    seal(name, text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key() ?? createKey(), nonce).setAAD(Buffer.from(name));
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    open,
    mayOpen(name, sealed) {
      try {
        return open(name, sealed) !== null;
      } catch {
        return true;
      }
    },
    opening: () => opening,
  };
}
