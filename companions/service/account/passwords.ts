/*
 * Hashes and checks passwords, compares and digests secrets, and decrypts passwords that a client
 * has encrypted with the service's RSA key. `hashPassword` joins salt and hash in one string,
 * which `isPassword` takes apart to derive the hash again. A reader from `createPasswordReader`
 * holds one key pair and its id in memory; a client fetches both through `publicKey` and sends the
 * id back with the encrypted password.
 */
import {
  constants,
  createHash,
  generateKeyPair,
  type KeyObject,
  privateDecrypt,
  randomBytes,
  scrypt,
  timingSafeEqual,
} from 'node:crypto';
import { promisify } from 'node:util';
import type { JsonRecord } from '#shared/values';
import { Refusal, textOf } from './envelope.ts';

const HASH_BYTES = 32;
const derive = promisify<string, string, number, Buffer>(scrypt);

export async function hashPassword(password: string): Promise<string> {
  // The salt goes into scrypt as this text, not as its 16 bytes, and `isPassword` must pass the
  // same text. Base64url has no dot, so the split there is unambiguous.
  const salt = randomBytes(16).toString('base64url');
  return `${salt}.${(await derive(password, salt, HASH_BYTES)).toString('base64url')}`;
}

export async function isPassword(password: string, hashed: string): Promise<boolean> {
  const [salt = '', hash = ''] = hashed.split('.');
  return isSame((await derive(password, salt, HASH_BYTES)).toString('base64url'), hash);
}

/** Compares secrets in a time that tells nothing about them. */
export function isSame(given: string, expected: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  // `timingSafeEqual` throws on buffers of unequal length, so the lengths are compared first.
  return one.length === other.length && timingSafeEqual(one, other);
}

/** Of a random secret, which needs no slow one. */
export const digest = (secret: string): string =>
  createHash('sha256').update(secret).digest('base64url');

/** Reads passwords that were encrypted on their way. The keys last as long as the service runs. */
export interface PasswordReader {
  publicKey(): Promise<{ public_key: string; kid: string }>;
  /** The password of a sign-in, encrypted or not. */
  read(body: JsonRecord): Promise<string>;
}

export function createPasswordReader(): PasswordReader {
  let pair: Promise<{ publicKey: KeyObject; privateKey: KeyObject }> | undefined;
  const kid = randomBytes(8).toString('hex');
  const keys = () => {
    // The promise is kept, not its result, so calls that come while the keys are being made share
    // one pair.
    pair ??= promisify(generateKeyPair)('rsa', { modulusLength: 2048 });
    return pair;
  };
  return {
    async publicKey() {
      const { publicKey } = await keys();
      return { public_key: String(publicKey.export({ type: 'spki', format: 'pem' })), kid };
    },
    async read(body) {
      if (body.password_encrypted === undefined) return textOf(body, 'password', { max: 128 });
      const encrypted = Buffer.from(textOf(body, 'password_encrypted', { max: 1024 }), 'base64');
      // The id is new with each reader, so a password encrypted before a restart is refused here
      // with a code of its own, before decryption is tried.
      if (body.encryption_key_id !== kid) {
        throw new Refusal(400, 'The key of this password is out of date.', 'ENCRYPTION_KEY_STALE');
      }
      try {
        const key = (await keys()).privateKey;
        const padding = constants.RSA_PKCS1_OAEP_PADDING;
        return privateDecrypt({ key, padding, oaepHash: 'sha256' }, encrypted).toString('utf8');
      } catch {
        throw new Refusal(400, 'The password cannot be decrypted.', 'BAD_REQUEST');
      }
    },
  };
}
