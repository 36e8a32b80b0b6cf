import { createCipheriv, createDecipheriv, createHmac, hkdfSync, randomBytes } from 'node:crypto';
import { promisify } from 'node:util';
import { deflateRaw, inflateRaw } from 'node:zlib';

const FORMAT = 'TSYNC1';
const ID_BYTES = 8;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const HEADER_BYTES = FORMAT.length + ID_BYTES;
const CIPHER = 'aes-256-gcm';

const deflate = promisify(deflateRaw);
const inflate = promisify(inflateRaw);

/** The key of a vault, with the id that stands in all its files. */
export interface VaultKey {
  /** In hexadecimal digits. */
  id: string;
  bytes: Buffer;
}

export interface FileName {
  kind: 'heads' | 'packs';
  name: string;
}

/** Binds a file's content to its vault, kind and name: it does not open under another. */
const bound = ({ id }: VaultKey, { kind, name }: FileName) =>
  Buffer.from(`${FORMAT}/${id}/${kind}/${name}`);

const keyFor = ({ id, bytes }: VaultKey, purpose: string) =>
  Buffer.from(hkdfSync('sha256', bytes, Buffer.from(id, 'hex'), purpose, 32));

/** Rounds a size up by an eighth at most, so that it tells little of what is inside. */
function paddedSize(size: number): number {
  if (size < 2) return size;
  const exponent = Math.floor(Math.log2(size));
  const kept = Math.floor(Math.log2(exponent)) + 1;
  const step = 2 ** Math.max(0, exponent - kept);
  return Math.ceil(size / step) * step;
}

export async function sealFile(key: VaultKey, file: FileName, text: string): Promise<Buffer> {
  const packed = await deflate(text);
  const plain = Buffer.alloc(paddedSize(4 + packed.length));
  plain.writeUInt32BE(packed.length);
  packed.copy(plain, 4);
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, keyFor(key, 'files'), nonce).setAAD(bound(key, file));
  return Buffer.concat([
    Buffer.from(FORMAT),
    Buffer.from(key.id, 'hex'),
    nonce,
    cipher.update(plain),
    cipher.final(),
    cipher.getAuthTag(),
  ]);
}

/** The vault that a file says it belongs to; nothing for a file of another kind. */
export function vaultOf(sealed: Buffer): string | undefined {
  const isOurs = sealed.length >= HEADER_BYTES && sealed.toString('latin1', 0, 6) === FORMAT;
  return isOurs ? sealed.toString('hex', FORMAT.length, HEADER_BYTES) : undefined;
}

/** Whether a file was written by a version that does things differently. */
export const isOfLaterFormat = (sealed: Buffer): boolean =>
  /^TSYNC\d/.test(sealed.toString('latin1', 0, 6)) && vaultOf(sealed) === undefined;

/** Nothing for a file that is not whole, or not what its name says. */
export async function openFile(
  key: VaultKey,
  file: FileName,
  sealed: Buffer,
  maxBytes: number,
): Promise<string | undefined> {
  const start = HEADER_BYTES + NONCE_BYTES;
  if (vaultOf(sealed) !== key.id || sealed.length < start + TAG_BYTES) return undefined;
  try {
    const nonce = sealed.subarray(HEADER_BYTES, start);
    const decipher = createDecipheriv(CIPHER, keyFor(key, 'files'), nonce)
      .setAAD(bound(key, file))
      .setAuthTag(sealed.subarray(-TAG_BYTES));
    const plain = Buffer.concat([
      decipher.update(sealed.subarray(start, -TAG_BYTES)),
      decipher.final(),
    ]);
    const packed = plain.subarray(4, 4 + plain.readUInt32BE());
    return (await inflate(packed, { maxOutputLength: maxBytes })).toString();
  } catch {
    return undefined;
  }
}

/**
 * Seals a secret once more, within the sealed files. The same secret gives the same text, so that
 * devices see that they agree without opening it.
 */
export function sealSecret(key: VaultKey, name: string, secret: string): string {
  const own = keyFor(key, 'secrets');
  const nonce = createHmac('sha256', own)
    .update(JSON.stringify([name, secret]))
    .digest();
  const short = nonce.subarray(0, NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, own, short).setAAD(Buffer.from(name));
  const sealed = [short, cipher.update(secret, 'utf8'), cipher.final(), cipher.getAuthTag()];
  return Buffer.concat(sealed).toString('base64');
}

export function openSecret(key: VaultKey, name: string, text: string): string | undefined {
  const sealed = Buffer.from(text, 'base64');
  try {
    const nonce = sealed.subarray(0, NONCE_BYTES);
    const decipher = createDecipheriv(CIPHER, keyFor(key, 'secrets'), nonce)
      .setAAD(Buffer.from(name))
      .setAuthTag(sealed.subarray(-TAG_BYTES));
    const plain = [decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()];
    return Buffer.concat(plain).toString();
  } catch {
    return undefined;
  }
}
