/*
 * Puts pasted or picked files into a session's scratch folder and describes each one for the
 * composer. Both ways check the session id and the number of files, then measure and name one file
 * after another, turning each into an entry that knows how to write itself. Only when the whole
 * batch has passed does the shared last step make the folder and run those writes, so a refused
 * file leaves nothing on disk.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, mkdir, realpath, stat, writeFile } from 'node:fs/promises';
import { basename, extname, isAbsolute, join } from 'node:path';
import { scratchFolder } from '#node/files';
import { isSvgAttachment, SVG_MIME_TYPE } from '#shared/chat';
import type { ComposerFile, PastedFile } from '#shared/ipc';
import { record, trimmed } from '#shared/values';

const MAX_FILES = 20;
const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MAX_TOTAL_BYTES = 128 * 1024 * 1024;

const MIME_EXTENSIONS: Record<string, string> = {
  [SVG_MIME_TYPE]: '.svg',
  'image/gif': '.gif',
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/tiff': '.tiff',
  'image/webp': '.webp',
  'text/csv': '.csv',
  'text/html': '.html',
  'text/plain': '.txt',
  'application/json': '.json',
  'application/pdf': '.pdf',
  'application/zip': '.zip',
};
/**
 * Turns the table above round, so .jpg gives image/jpeg, then adds formats and second spellings
 * that it lacks.
 */
const MIME_BY_EXTENSION: Record<string, string> = {
  ...Object.fromEntries(
    Object.entries(MIME_EXTENSIONS).map(([type, extension]) => [extension, type]),
  ),
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.heic': 'image/heic',
  '.jpeg': 'image/jpeg',
  '.tif': 'image/tiff',
};
const UNKNOWN_TYPE = 'application/octet-stream';

/** A name that means the same on every system, and nothing but a name. */
function fileNameOf(name: unknown, mimeType: string, index: number): string {
  // Backslashes count as separators on every system: C:\pics\a b.png is cut to "a b.png" and ends
  // as a_b.png.
  const given = typeof name === 'string' ? name.replaceAll('\\', '/') : '';
  const last = given.split('/').findLast(Boolean) ?? '';
  const plain = last.replace(/[^\p{L}\p{Nd}._-]+/gu, '_');
  // A name that is empty or just dots, such as "..", is replaced: the first file becomes
  // pasted-file-1.
  const known = /^\.*$/.test(plain) ? `pasted-file-${index + 1}` : plain;
  // The type supplies a missing extension, so pasted-file-1 of image/png becomes
  // pasted-file-1.png, and a type that isn't in the table gives .bin.
  return extname(known) ? known : known + (MIME_EXTENSIONS[mimeType] ?? '.bin');
}

function kindOf(name: string, mimeType: string): ComposerFile['kind'] {
  // Comes first, because the type of an SVG also begins with image/ and would make it an image
  // below.
  if (isSvgAttachment(mimeType, name)) return 'file';
  // A declared type that is no image gives way to the extension: photo.PNG sent as
  // application/octet-stream is still an image.
  const type = mimeType.startsWith('image/')
    ? mimeType
    : MIME_BY_EXTENSION[extname(name).toLowerCase()];
  return type?.startsWith('image/') ? 'image' : 'file';
}

/** Refuses more than a prompt can carry, before anything is written. */
function createLimits(what: 'pasted' | 'imported', count: number) {
  if (count > MAX_FILES) throw new Error(`too many ${what} files (maximum ${MAX_FILES})`);
  let total = 0;
  // Call it once per file, since the total lives on between calls. Three files of 50 MiB each pass
  // the first limit, but the third brings the total to 150 MiB, over 128. A size exactly at a
  // limit is admitted.
  return (size: number) => {
    total += size;
    if (size > MAX_FILE_BYTES) {
      throw new Error(`${what} file is too large (maximum ${MAX_FILE_BYTES} bytes)`);
    }
    if (total > MAX_TOTAL_BYTES) {
      throw new Error(`${what} files are too large (maximum ${MAX_TOTAL_BYTES} bytes)`);
    }
  };
}

/** A file that is to be kept, and how it gets to its place. */
interface Incoming {
  name: string;
  mimeType: string;
  size: number;
  put(path: string): Promise<void>;
}

/** Keeps files for a session, each under a name of its own. */
async function keep(dataDir: string, sessionId: string, files: Incoming[]) {
  if (files.length === 0) return [];
  const folder = join(scratchFolder(dataDir, sessionId), 'pasted');
  await mkdir(folder, { recursive: true });
  return Promise.all(
    files.map(async ({ name, mimeType, size, put }): Promise<ComposerFile> => {
      // The random part keeps two files of the same name apart, while the answer still shows the
      // plain name.
      const path = join(folder, `pasted-${randomUUID()}-${name}`);
      await put(path);
      return { path, name, kind: kindOf(name, mimeType), mimeType, size };
    }),
  );
}

/**
 * The id becomes part of a path, so it may hold only ASCII letters, digits, _ and -. Dots,
 * separators and an empty id are refused.
 */
function requireFolderName(sessionId: string): void {
  if (!/^[\w-]+$/.test(sessionId)) throw new Error('invalid session id');
}

function bytesOf(file: unknown): Uint8Array {
  const data = record(file)?.data;
  if (!record(file)) throw new Error('clipboard file is invalid');
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  if (data instanceof Uint8Array) return data;
  throw new Error('clipboard file data is invalid');
}

/** Files that were pasted or dropped, by their content. */
export async function saveComposerPasteFiles(
  dataDir: string,
  sessionId: string,
  files: readonly PastedFile[],
): Promise<ComposerFile[]> {
  requireFolderName(sessionId);
  const admit = createLimits('pasted', files.length);
  const incoming = files.map((file, index): Incoming => {
    const data = bytesOf(file);
    admit(data.length);
    // Lower case, because the tables are keyed that way; a missing or blank type becomes the
    // unknown one.
    const given = trimmed(file.mimeType)?.toLowerCase() ?? UNKNOWN_TYPE;
    // The name can mark an SVG too. Settling the type here lets the naming below add .svg where an
    // extension is missing.
    const mimeType = isSvgAttachment(given, file.name) ? SVG_MIME_TYPE : given;
    return {
      name: fileNameOf(file.name, mimeType, index),
      mimeType,
      size: data.length,
      // The wx flag makes the write fail if the path exists, instead of replacing what is there.
      put: (path) => writeFile(path, data, { flag: 'wx' }),
    };
  });
  return keep(dataDir, sessionId, incoming);
}

async function realFile(given: string) {
  const path = typeof given === 'string' ? given.trim() : '';
  if (!path) throw new Error('import file path is invalid');
  if (!isAbsolute(path)) throw new Error('import file path must be absolute');
  // Follows links, so size, type and name are those of the file itself: a link "photo" to
  // /data/x.png is kept as x.png.
  const real = await realpath(path).catch(() => {
    throw new Error('import file was not found');
  });
  const found = await stat(real).catch(() => {
    throw new Error('import file could not be read');
  });
  if (!found.isFile()) throw new Error('selected path is not a file');
  return { path: real, size: found.size };
}

/** Files that the user chose in a dialog. */
export async function importComposerFiles(
  dataDir: string,
  sessionId: string,
  paths: readonly string[],
): Promise<ComposerFile[]> {
  requireFolderName(sessionId);
  const admit = createLimits('imported', paths.length);
  const incoming: Incoming[] = [];
  // One after another, so the first file that breaks a rule ends the import before later ones are
  // looked at.
  for (const [index, given] of paths.entries()) {
    const { path, size } = await realFile(given);
    admit(size);
    // Paths come without a type, so the extension alone decides it.
    const mimeType = MIME_BY_EXTENSION[extname(path).toLowerCase()] ?? UNKNOWN_TYPE;
    const name = fileNameOf(basename(path), mimeType, index);
    // Like wx for pasted files, this refuses to copy over an existing file.
    const put = (copy: string) => copyFile(path, copy, constants.COPYFILE_EXCL);
    incoming.push({ name, mimeType, size, put });
  }
  return keep(dataDir, sessionId, incoming);
}
