/** A drawing in words: models can't see it, but read it as a file. */
export const SVG_MIME_TYPE = 'image/svg+xml';

/** Whether a file is one, by its type or by one of its names. */
export function isSvgAttachment(mimeType: unknown, ...names: unknown[]): boolean {
  const [type = ''] = typeof mimeType === 'string' ? mimeType.split(';') : [];
  const isNamedSo = (name: unknown) => typeof name === 'string' && /\.svg\s*$/i.test(name);
  return type.trim().toLowerCase() === SVG_MIME_TYPE || names.some(isNamedSo);
}
