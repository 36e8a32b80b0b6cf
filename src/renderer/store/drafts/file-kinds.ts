/*
 * Tells pictures from other files, by what a reference says of itself or by the ending of its
 * path.
 */
import type { ComposerFileReference } from './records.ts';

const IMAGE_PATH = /\.(?:avif|bmp|gif|heic|jpe?g|png|tiff?|webp)$/i;

export function isImagePath(path: string): boolean {
  return IMAGE_PATH.test(path);
}

/** The kind that the reference names; otherwise the path decides. */
export function fileKind({
  kind,
  path,
}: Pick<ComposerFileReference, 'kind' | 'path'>): 'image' | 'file' {
  return kind ?? (isImagePath(path) ? 'image' : 'file');
}

/**
 * The path doesn't count here: 'a.png' with neither kind nor MIME type gives false, though
 * fileKind calls it an image.
 */
export function isImageReference({ kind, mimeType = '' }: Partial<ComposerFileReference>): boolean {
  return kind === 'image' || /^image\//i.test(mimeType);
}
