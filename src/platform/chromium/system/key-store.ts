/*
 * Encrypts and decrypts text with AES-256-GCM under a key kept in the system's key ring. The key
 * is read at the first use and then held in memory. The result is laid out as version (byte 0),
 * nonce (1 to 12), tag (13 to 28) and content (from 29).
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { type KeyStore, Unavailable } from '#platform';
import { loadNative } from './native.ts';

/**
 * Both names find the stored key. Under another name a new key would be made, and earlier data
 * could not be decrypted.
 */
const SERVICE = 'Tessary Desktop';
const ACCOUNT = 'Encryption key';
const KEY_BYTES = 32;
const VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * The key that the system keeps for this user, made at the first use. On Linux only a secret service
 * will do: the kernel's own key ring forgets at the next start, and all that was encrypted with it
 * would be lost.
 */
function systemKey(): Buffer | undefined {
  const keyring = loadNative<typeof import('@napi-rs/keyring')>('@napi-rs/keyring');
  if (!keyring) return undefined;
  try {
    const entry = new keyring.Entry(SERVICE, ACCOUNT, { linux: { store: 'secret-service' } });
    const stored = entry.getPassword();
    if (stored) return Buffer.from(stored, 'base64');
    const key = randomBytes(KEY_BYTES);
    entry.setPassword(key.toString('base64'));
    return key;
  } catch {
    // A key that could not be stored is not handed out either: what it encrypted would be
    // unreadable after a restart.
    return undefined;
  }
}

export function createKeyStore(readKey = systemKey): KeyStore {
  let known: Buffer | undefined;
  const key = (): Buffer => {
    // A failed read leaves this undefined, so the next use tries again.
    known ??= readKey();
    if (known?.length !== KEY_BYTES) throw new Unavailable('the key store');
    return known;
  };
  return {
    isAvailable() {
      try {
        return key().length === KEY_BYTES;
      } catch {
        return false;
      }
    },
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', key(), nonce);
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.from([VERSION]), nonce, cipher.getAuthTag(), content]);
    },
    decrypt(bytes) {
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES);
      const tag = bytes.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES);
      // The tag does not cover the version byte, so it is compared here.
      if (bytes[0] !== VERSION || tag.length !== TAG_BYTES) {
        throw new Error('these bytes were not encrypted here');
      }
      const decipher = createDecipheriv('aes-256-gcm', key(), nonce);
      decipher.setAuthTag(tag);
      const content = bytes.subarray(1 + NONCE_BYTES + TAG_BYTES);
      // final throws if the tag does not match, before any text is returned.
      return Buffer.concat([decipher.update(content), decipher.final()]).toString('utf8');
    },
  };
}
