/*
 * Locks the vault key with a password and opens it again. scrypt turns the password into a
 * wrapping key, and AES-256-GCM seals the vault key with it into a JSON file with a checksum. A
 * file has to pass `readKeyFile` before `unwrapKey`, so that a damaged one is told apart from a
 * wrong password.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  randomBytes,
  type ScryptOptions,
  scrypt,
} from 'node:crypto';
import * as z from 'zod';
import type { ConfigSyncRemoteMode } from '#shared/host';
import { SyncError } from '../failure.ts';
import type { VaultKey } from './seal.ts';

const FORMAT = 'TSYNC1';
const CIPHER = 'aes-256-gcm';
/** Less would be guessed too quickly; much more would keep a device busy for minutes. */
const MIN_COST = 17;
const MAX_COST = 20;
export const MIN_PASSWORD = 8;

const text = z.string().max(512);
const keyFile = z.object({
  format: text,
  vault: z.string().regex(/^[0-9a-f]{16}$/),
  mode: z.enum(['strict', 'appendOnly']),
  /** The cost as a power of two. */
  scrypt: z.object({ cost: z.number().int(), salt: text }),
  key: text,
});
type KeyFile = z.output<typeof keyFile>;

/**
 * The order of the fields is part of the sum, also that of `cost` and `salt` within `scrypt`;
 * changing it would make existing files look damaged.
 */
const sumOf = (file: KeyFile) =>
  createHash('sha256')
    .update(JSON.stringify([file.format, file.vault, file.mode, file.scrypt, file.key]))
    .digest('hex');

/** All that stands beside the wrapped key is bound to it. */
const bound = ({ vault, mode }: Pick<KeyFile, 'vault' | 'mode'>) =>
  Buffer.from(`${FORMAT}/${vault}/${mode}`);

function wrappingKey(password: string, cost: number, salt: Buffer): Promise<Buffer> {
  // scrypt needs 128 * N * r bytes, which is 128 MiB at cost 17 and 1 GiB at cost 20. The limit is
  // set to twice that, since Node's default of 32 MiB would refuse both.
  const options: ScryptOptions = { N: 2 ** cost, r: 8, p: 1, maxmem: 2 ** (cost + 10) * 2 };
  return new Promise((resolve, reject) => {
    // Normalized, so that a letter with an accent gives the same key whether it was typed as one
    // character or as two.
    scrypt(password.normalize('NFKC'), salt, 32, options, (error, key) =>
      error ? reject(error) : resolve(key),
    );
  });
}

/**
 * Eight bytes make the 16 hex digits that the schema asks of `vault`.
 */
export function newVaultKey(): VaultKey {
  return { id: randomBytes(8).toString('hex'), bytes: randomBytes(32) };
}

/** The file that gives the key to those who know the password. */
export async function wrapKey(
  { id, bytes }: VaultKey,
  password: string,
  mode: ConfigSyncRemoteMode,
): Promise<string> {
  if (password.length < MIN_PASSWORD) {
    throw new SyncError('PASSWORD_TOO_SHORT', `it needs ${MIN_PASSWORD} characters`);
  }
  const salt = randomBytes(16);
  const nonce = randomBytes(12);
  const cipher = createCipheriv(CIPHER, await wrappingKey(password, MIN_COST, salt), nonce);
  cipher.setAAD(bound({ vault: id, mode }));
  // The parts lie in the order that `unwrapKey` cuts them: 12 bytes of nonce, 32 of key, 16 of
  // tag. The tag exists only after `final`, so it has to be last here.
  const sealed = [nonce, cipher.update(bytes), cipher.final(), cipher.getAuthTag()];
  const file: KeyFile = {
    format: FORMAT,
    vault: id,
    mode,
    scrypt: { cost: MIN_COST, salt: salt.toString('base64') },
    key: Buffer.concat(sealed).toString('base64'),
  };
  return JSON.stringify({ ...file, sha256: sumOf(file) });
}

/** Nothing for a file that is not whole. */
export function readKeyFile(content: string): KeyFile | undefined {
  try {
    const given = JSON.parse(content);
    // Looked at before the schema, as another format may have other fields: `TSYNC2` is reported
    // as newer, not as damaged.
    if (/^TSYNC\d+$/.test(given.format) && given.format !== FORMAT) {
      throw new SyncError('NEWER', 'the vault was made by a newer version');
    }
    const file = keyFile.parse(given);
    return given.sha256 === sumOf(file) ? file : undefined;
  } catch (error) {
    if (error instanceof SyncError) throw error;
    return undefined;
  }
}

/** Fails with "PASSWORD" for another one than the vault was closed with. */
export async function unwrapKey(file: KeyFile, password: string): Promise<VaultKey> {
  const { vault, scrypt: costs, key } = file;
  // The cost comes from the file, so it is checked before any work is spent on it.
  if (costs.cost < MIN_COST || costs.cost > MAX_COST) {
    throw new SyncError('UNSUPPORTED', 'the key file asks for too little or too much work');
  }
  const wrapping = await wrappingKey(password, costs.cost, Buffer.from(costs.salt, 'base64'));
  const sealed = Buffer.from(key, 'base64');
  try {
    const decipher = createDecipheriv(CIPHER, wrapping, sealed.subarray(0, 12))
      .setAAD(bound(file))
      .setAuthTag(sealed.subarray(-16));
    // `final` throws when the tag does not fit, be it for the password or for a changed vault or
    // mode.
    const bytes = Buffer.concat([decipher.update(sealed.subarray(12, -16)), decipher.final()]);
    return { id: vault, bytes };
  } catch {
    throw new SyncError('PASSWORD', 'the vault has another password');
  }
}
