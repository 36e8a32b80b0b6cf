/*
 * Turns the bytes of a picture into base64 with its MIME type, or refuses with an error that names
 * its size.
 */
import { CodedError } from '#shared/errors';
import type { ToolPicture } from '#shared/host';
import { MAX_INLINE_IMAGE_BYTES } from '#shared/media';
import type { Place } from './places.ts';

/** A picture as the model gets it. */
export function pictureOf({ label }: Place, mimeType: string, bytes: Buffer): ToolPicture {
  // The limit counts raw bytes; base64 makes about a third more.
  if (bytes.length <= MAX_INLINE_IMAGE_BYTES) return { mimeType, data: bytes.toString('base64') };
  throw new CodedError(
    'LIMIT_EXCEEDED',
    `${label} is a picture of ${bytes.length} bytes, more than you can be shown. Make a smaller copy with a command.`,
  );
}
