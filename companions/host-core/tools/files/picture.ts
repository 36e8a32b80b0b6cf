import { CodedError } from '#shared/errors';
import type { ToolPicture } from '#shared/host';
import { MAX_INLINE_IMAGE_BYTES } from '#shared/media';
import type { Place } from './places.ts';

/** How the pictures begin that every model which sees can read; dots stand for any byte. */
const BEGINNINGS: Record<string, string> = {
  'image/png': '\x89PNG\r\n\x1a\n',
  'image/jpeg': '\xff\xd8\xff',
  'image/gif': 'GIF8',
  'image/webp': 'RIFF....WEBP',
};

/** The type of a picture by its content, whatever the file is called. */
export function pictureType(bytes: Buffer): string | undefined {
  const begins = (signs: string) =>
    [...signs].every((sign, index) => sign === '.' || sign.charCodeAt(0) === bytes[index]);
  return Object.keys(BEGINNINGS).find((type) => begins(BEGINNINGS[type] ?? ''));
}

/** A picture as the model gets it. */
export function pictureOf({ label }: Place, mimeType: string, bytes: Buffer): ToolPicture {
  if (bytes.length <= MAX_INLINE_IMAGE_BYTES) return { mimeType, data: bytes.toString('base64') };
  throw new CodedError(
    'LIMIT_EXCEEDED',
    `${label} is a picture of ${bytes.length} bytes, more than you can be shown. Make a smaller copy with a command.`,
  );
}
