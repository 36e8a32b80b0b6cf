import { isSvgAttachment, type PromptAttachment, SVG_MIME_TYPE } from '#shared/chat';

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

export const UNKNOWN_MIME_TYPE = 'application/octet-stream';

const extensionOf = (path: string) => path.slice(path.lastIndexOf('.') + 1).toLowerCase();

/** The type that was given, unless the name knows better or there is none. */
export function promptMimeType(path: string, suppliedType: unknown, name: string): string {
  if (isSvgAttachment(suppliedType, path, name)) return SVG_MIME_TYPE;
  const supplied = typeof suppliedType === 'string' ? suppliedType.trim().toLowerCase() : '';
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
