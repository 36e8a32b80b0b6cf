import type { PromptAttachment } from '#shared/chat';

/** The pictures that models can be shown, by the end of their names. */
const IMAGE_MIME_BY_EXTENSION = new Map([
  ['avif', 'image/avif'],
  ['bmp', 'image/bmp'],
  ['gif', 'image/gif'],
  ['heic', 'image/heic'],
  ['jpeg', 'image/jpeg'],
  ['jpg', 'image/jpeg'],
  ['png', 'image/png'],
  ['tif', 'image/tiff'],
  ['tiff', 'image/tiff'],
  ['webp', 'image/webp'],
]);

/** A drawing in words: models read it as a file. */
export const SVG_MIME_TYPE = 'image/svg+xml';
export const UNKNOWN_MIME_TYPE = 'application/octet-stream';

const extensionOf = (path: string) => path.slice(path.lastIndexOf('.') + 1).toLowerCase();
const endsAsSvg = (name: string) => /\.svg\s*$/i.test(name);

/** The type that was given, unless the name knows better or there is none. */
export function promptMimeType(path: string, suppliedType: unknown, name: string): string {
  const supplied = typeof suppliedType === 'string' ? suppliedType.trim().toLowerCase() : '';
  const isSvg = supplied.split(';')[0]?.trim() === SVG_MIME_TYPE;
  if (isSvg || endsAsSvg(path) || endsAsSvg(name)) return SVG_MIME_TYPE;
  return supplied || (IMAGE_MIME_BY_EXTENSION.get(extensionOf(path)) ?? UNKNOWN_MIME_TYPE);
}

export function isImagePromptAttachment(
  { kind }: Pick<PromptAttachment, 'kind'>,
  path: string,
  mimeType: string,
): boolean {
  if (mimeType === SVG_MIME_TYPE) return false;
  return (
    kind === 'image' ||
    mimeType.startsWith('image/') ||
    IMAGE_MIME_BY_EXTENSION.has(extensionOf(path))
  );
}
