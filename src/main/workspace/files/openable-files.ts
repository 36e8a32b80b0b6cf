import { realpath } from 'node:fs/promises';
import { extname, isAbsolute, join, resolve } from 'node:path';
import { pathIsWithin, readRegularFile, requireRegularFile } from '#node/files';
import type { FilePreview, ImageAnswer } from '#shared/ipc';

/** The folders whose files a page may show. */
export interface OpenableRoots {
  /** The project on screen: what paths without a root belong to. */
  workspace: string | null;
  /** The application's own, of which only attachments and `others` are shown, wherever it lies. */
  dataDir: string;
  others: readonly string[];
}

const ATTACHMENT_BLOB_RE = /^attachments[\\/]([\da-f]{64})$/i;

/** Whether a path says something only within a project. */
export function needsWorkspace(given: string): boolean {
  const path = given.trim();
  return !isAbsolute(path) && !ATTACHMENT_BLOB_RE.test(path);
}

/** The folder of attachments, which are stored by the hash of their content. */
const attachmentsIn = (dataDir: string) => join(dataDir, 'attachments');

function placeOf(path: string, { workspace, dataDir }: OpenableRoots): string | undefined {
  if (!path || path.startsWith('~')) return undefined;
  const [, hash] = ATTACHMENT_BLOB_RE.exec(path) ?? [];
  if (hash) return join(attachmentsIn(dataDir), hash);
  if (isAbsolute(path)) return resolve(path);
  return workspace ? resolve(workspace, path) : undefined;
}

const real = (path: string) => realpath(path).catch(() => undefined);

/** The file or folder that a path means, behind all links; nothing outside of the roots. */
export async function resolveRealOpenablePath(
  path: string,
  roots: OpenableRoots,
): Promise<string | undefined> {
  const { workspace, dataDir, others } = roots;
  const folders = [...(workspace ? [workspace] : []), attachmentsIn(dataDir), ...others];
  const realFolders = (await Promise.all(folders.map(real))).filter(
    (folder) => folder !== undefined,
  );
  const isIn = (some: readonly string[], place: string) =>
    some.some((folder) => pathIsWithin(folder, place));
  const own = await real(dataDir);
  /** A project around the application's own data opens nothing of it: keys and tokens lie there. */
  const mayShow = (target: string) =>
    isIn(
      own && pathIsWithin(own, target)
        ? realFolders.filter((folder) => !pathIsWithin(folder, own))
        : realFolders,
      target,
    );
  // Names may begin with a blank. Around a path that somebody has written, blanks mean nothing.
  for (const written of new Set([path, path.trim()])) {
    const place = placeOf(written, roots);
    // Windows would sign the user in on another machine, only to look whether something is there.
    const mayLook = place && isIn([...folders, ...realFolders], place);
    const target = mayLook && (await real(place));
    if (target && mayShow(target)) return target;
  }
  return undefined;
}

const MAX_TEXT_BYTES = 512 * 1024;
const MAX_IMAGE_BYTES = 5 * 1024 * 1024;

const IMAGE_MIME: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.bmp': 'image/bmp',
  '.avif': 'image/avif',
};

/** By the name alone, if it says anything; stored attachments have none that does. */
function imageMimeFor(path: string, mimeType = ''): string | undefined {
  const extension = extname(path.replaceAll('\\', '/')).toLowerCase();
  if (extension) return IMAGE_MIME[extension];
  const declared = mimeType.trim().toLowerCase();
  return Object.values(IMAGE_MIME).includes(declared) ? declared : undefined;
}

/** The preview of a file for a page. `path` is its name there: the ending tells pictures. */
export async function previewFile(
  file: string,
  path: string,
  mimeType?: string,
): Promise<FilePreview> {
  const { size } = await requireRegularFile(file).catch(() => {
    throw new Error('not a file');
  });
  const imageType = imageMimeFor(path, mimeType);
  const limit = imageType ? MAX_IMAGE_BYTES : MAX_TEXT_BYTES;
  if (size > limit) return { kind: 'tooLarge', size };
  const { bytes, isWhole } = await readRegularFile(file, limit);
  if (!isWhole) return { kind: 'tooLarge', size };
  if (imageType) {
    const dataUrl = `data:${imageType};base64,${bytes.toString('base64')}`;
    return { kind: 'image', dataUrl, size: bytes.length };
  }
  // Loaded with the first file: the application starts sooner without it.
  const { decodeText } = await import('#node/text-encodings');
  const content = decodeText(bytes)?.text;
  return content === undefined ? { kind: 'binary', size } : { kind: 'text', content, size };
}

export async function readOpenableFile(
  path: string,
  roots: OpenableRoots,
  mimeType?: string,
): Promise<FilePreview> {
  const file = await resolveRealOpenablePath(path, roots);
  if (!file) throw new Error('path outside allowed roots');
  return previewFile(file, path, mimeType);
}

/** Never fails: the answer says what is wrong with the picture, or that `known` is its version. */
export async function readOpenableImage(
  path: string,
  roots: OpenableRoots,
  mimeType?: string,
  known?: string,
): Promise<ImageAnswer> {
  const file = await resolveRealOpenablePath(path, roots);
  if (!file) return { kind: 'missing', errorCode: 'PATH_OUTSIDE_ALLOWED_ROOT' };
  try {
    const { ino, mtimeMs, size: bytes } = await requireRegularFile(file);
    const version = [ino, mtimeMs, bytes].join();
    if (version === known) return { kind: 'unchanged' };
    const { kind, dataUrl, size } = await previewFile(file, path, mimeType);
    if (kind === 'image' && dataUrl) return { kind, dataUrl, size, version };
    return kind === 'tooLarge'
      ? { kind, size, errorCode: 'IMAGE_TOO_LARGE' }
      : { kind: 'notImage', size, errorCode: 'NOT_AN_IMAGE' };
  } catch {
    return { kind: 'missing', errorCode: 'FILE_NOT_FOUND' };
  }
}
