import { pictureType } from '#shared/media';
import { PHONE_FILE_TYPES, type PhoneFileType } from '#shared/phone';

/** A file from the phone, or for it, of a type that its bytes confirm. */
export interface PhoneMediaFile {
  bytes: Buffer;
  mime: PhoneFileType;
  extension: string;
}

const SILK = '#!SILK_V3';
/** The first box of a film: its size, its type, a brand, a version, and more brands. */
const FILM_BRANDS = new Set([
  'isom',
  'iso2',
  'iso3',
  'iso4',
  'iso5',
  'iso6',
  'mp41',
  'mp42',
  'avc1',
  'M4V ',
  'MSNV',
  'dash',
]);
const JPEG_END = Buffer.from([255, 217]);

const reads = (bytes: Buffer, at: number, text: string) =>
  bytes.toString('latin1', at, at + text.length) === text;

/** Some phones put a byte before the header. */
const isVoice = (bytes: Buffer) => {
  const start = bytes[0] === 2 ? 1 : 0;
  return bytes.length > start + SILK.length && reads(bytes, start, SILK);
};

function isFilm(bytes: Buffer): boolean {
  return bytes.length >= 24 && reads(bytes, 4, 'ftyp');
}

/** Whether phones can play it: they go by the brands. */
export function hasKnownBrand(bytes: Buffer): boolean {
  const size = bytes.readUInt32BE(0);
  if (size < 24 || size > Math.min(4096, bytes.length) || size % 4 !== 0) return false;
  for (let at = 8; at < size; at += 4) {
    if (at !== 12 && FILM_BRANDS.has(bytes.toString('latin1', at, at + 4))) return true;
  }
  return false;
}

function typeOf(bytes: Buffer): PhoneFileType | undefined {
  switch (pictureType(bytes)) {
    case 'image/png':
      return bytes.length >= 24 && reads(bytes, 12, 'IHDR') ? 'image/png' : undefined;
    case 'image/jpeg':
      // A JPEG that was cut off has no end.
      return bytes.includes(JPEG_END, 2) ? 'image/jpeg' : undefined;
    case 'image/webp':
      return bytes.length >= 16 ? 'image/webp' : undefined;
  }
  if (isFilm(bytes)) return 'video/mp4';
  return isVoice(bytes) ? 'audio/silk' : undefined;
}

/** Recognises a file by its bytes, whatever it is called. Fails unless it is one of `expected`. */
export function identify(bytes: Buffer, expected: readonly PhoneFileType[]): PhoneMediaFile {
  const mime = typeOf(bytes);
  if (!mime || !expected.includes(mime)) throw new Error('Invalid generated media content');
  return { bytes, mime, extension: PHONE_FILE_TYPES[mime].extension };
}
