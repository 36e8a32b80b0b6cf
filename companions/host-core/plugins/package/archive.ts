import { buffer } from 'node:stream/consumers';
import { crc32 } from 'node:zlib';
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl';
import { CodedError, messageOf } from '#shared/errors';
import { invalidPackage } from './invalid.ts';

/** A file on its way into a plugin's folder. */
export interface PackageFile {
  /** With "/" between the parts; not judged yet. */
  path: string;
  size: number;
  /** Answers exactly `size` bytes, or fails. */
  read(): Promise<Buffer>;
}

const FILE_TYPE = 0o170000;
const REGULAR_FILE = 0o100000;
const FOLDER = 0o040000;

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** Packages write their names as UTF-8 without saying so. */
function nameOf({ fileNameRaw }: Entry): string {
  try {
    return utf8.decode(fileNameRaw);
  } catch {
    throw invalidPackage('the package names a file in an unknown encoding');
  }
}

/** Turns an error of the archive's reader into a fault of the package. */
function faultOf(error: unknown): CodedError {
  if (error instanceof CodedError) return error;
  return invalidPackage(`this is no sound plugin package: ${messageOf(error)}`);
}

async function contentOf(archive: ZipFile, entry: Entry, path: string): Promise<Buffer> {
  const content = await buffer(await archive.openReadStreamPromise(entry));
  if (crc32(content) === entry.crc32) return content;
  throw invalidPackage(`${path} is damaged`);
}

/** The files of a ".wexaplug" or ".zip" file. Links and other special entries are refused. */
export async function* filesOfArchive(bytes: Buffer): AsyncGenerator<PackageFile> {
  try {
    // Names are judged where they are written, by stricter rules.
    const archive = await fromBufferPromise(bytes, { decodeStrings: false });
    for await (const entry of archive.eachEntry()) {
      const path = nameOf(entry);
      const type = (entry.externalFileAttributes >>> 16) & FILE_TYPE;
      if (path.endsWith('/') && (type === 0 || type === FOLDER)) continue;
      if (type !== 0 && type !== REGULAR_FILE) {
        throw invalidPackage(`the package holds a link or a special file: ${path}`);
      }
      yield {
        path,
        size: entry.uncompressedSize,
        read: () =>
          contentOf(archive, entry, path).catch((error) => {
            throw faultOf(error);
          }),
      };
    }
  } catch (error) {
    throw faultOf(error);
  }
}
