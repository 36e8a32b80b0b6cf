import { CodedError } from '#shared/errors';
import { pictureType } from '#shared/media';

/** The largest picture that is taken from the service, or sent to it. */
export const MAX_IMAGE_BYTES = 16 * 1024 * 1024;

export interface Picture {
  bytes: Uint8Array<ArrayBuffer>;
  mimeType: string;
  extension: string;
}

/** A failure of one picture. The agent reads its code, so the code is the message, too. */
export const pictureFailure = (code: `IMAGE_${string}`, cause?: unknown) =>
  Object.assign(new CodedError(code, code), { cause });

const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
};

const SHORTEST_PNG = 24;
const SHORTEST_WEBP = 16;

function isComplete(bytes: Buffer, mimeType: string): boolean {
  if (mimeType === 'image/jpeg') return hasCompleteJpeg(bytes);
  if (mimeType === 'image/webp') return bytes.length >= SHORTEST_WEBP;
  return bytes.length >= SHORTEST_PNG && bytes.toString('latin1', 12, 16) === 'IHDR';
}

/**
 * Recognises a picture by its bytes, whatever it is called. Fails when it is none, or incomplete.
 */
export function readPicture(bytes: Uint8Array<ArrayBuffer>): Picture {
  if (bytes.length > MAX_IMAGE_BYTES) throw pictureFailure('IMAGE_TOO_LARGE');
  const mimeType = pictureType(bytes) ?? '';
  const extension = EXTENSIONS[mimeType];
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (!extension || !isComplete(buffer, mimeType)) throw pictureFailure('IMAGE_INVALID_CONTENT');
  return { bytes, mimeType, extension };
}

const isBetween = (value: number, first: number, last: number) => value >= first && value <= last;

/** A JPEG says nowhere how long it is: only its segments tell whether the end is there. */
export function hasCompleteJpeg(bytes: Buffer): boolean {
  if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return false;
  let at = 2;
  let hasFrame = false;
  let hasScan = false;
  let isInScan = false;
  while (at < bytes.length) {
    if (isInScan) at = bytes.indexOf(0xff, at);
    if (at < 0 || bytes[at] !== 0xff) return false;
    while (bytes[at] === 0xff) at += 1;
    const marker = bytes[at];
    at += 1;
    if (marker === undefined) return false;
    const standsAlone = marker === 0 || isBetween(marker, 0xd0, 0xd7);
    if (isInScan && standsAlone) continue;
    if (marker === 0xd9) return hasFrame && hasScan;
    if (standsAlone || marker === 0xd8) return false;
    if (marker === 0x01) continue;
    if (at + 2 > bytes.length) return false;
    const length = bytes.readUInt16BE(at);
    if (length < 2 || at + length > bytes.length) return false;
    if (isBetween(marker, 0xc0, 0xcf) && ![0xc4, 0xc8, 0xcc].includes(marker)) hasFrame = true;
    if (marker === 0xda) {
      if (!hasFrame) return false;
      hasScan = true;
      isInScan = true;
    } else if (marker !== 0xdc) {
      isInScan = false;
    }
    at += length;
  }
  return false;
}
