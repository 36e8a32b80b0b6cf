import { stat } from 'node:fs/promises';
import { readRegularFile } from '#node/files';
import { decodeText, type Encoding, encodeText } from '#node/text-encodings';
import { CodedError } from '#shared/errors';
import type { Place } from './places.ts';

/** Larger files are for searches and commands; reading them whole would only fill the memory. */
const MAX_FILE_BYTES = 16 * 1024 * 1024;

/** The bits of a file's mode of which a write-protected one has none. */
const ANYBODY_WRITES = 0o222;

export interface TextFile {
  bytes: Buffer;
  text: string;
  encoding: Encoding;
}

/** Reads any file that is not too large; says in plain words why something else can't be read. */
export async function readWholeFile(place: Place): Promise<Buffer> {
  if (place.isFolder) {
    throw new CodedError(
      'READ_PATH_IS_DIRECTORY',
      `${place.label} is a folder. Glob with the path \`${place.label}\` finds its files.`,
    );
  }
  const { bytes, isWhole } = await readRegularFile(place.path, MAX_FILE_BYTES);
  if (isWhole) return bytes;
  throw new CodedError(
    'LIMIT_EXCEEDED',
    `${place.label} has over ${MAX_FILE_BYTES} bytes, more than can be opened at once. ` +
      'Search it with Grep, or read a part of it with a command.',
  );
}

/** The text that a file holds in any common encoding. */
export function textOf({ label }: Place, bytes: Buffer): TextFile {
  const read = decodeText(bytes);
  if (read) return { bytes, ...read };
  throw new CodedError(
    'TOOL_BINARY_CONTENT',
    `${label} is no text (${bytes.length} bytes of binary content).`,
  );
}

/** The text of a file that is to be changed, or nothing where no file is. */
export async function readToChange(place: Place): Promise<TextFile | undefined> {
  try {
    const file = textOf(place, await readWholeFile(place));
    // Files are replaced, which the system allows for these, too.
    if (((await stat(place.path)).mode & ANYBODY_WRITES) > 0) return file;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
  throw new CodedError(
    'TOOL_FAILED',
    `${place.label} can't be changed: it is write-protected. If the user wants it changed all the same, take the protection off with a command first.`,
  );
}

/** The bytes of a text in a file's own encoding. */
export function bytesOf(text: string, encoding?: Encoding): Buffer {
  const bytes = encodeText(text, encoding);
  if (bytes) return bytes;
  throw new CodedError(
    'UNSUPPORTED',
    `The file is written in ${encoding?.name}, which lacks some of the new characters. ` +
      'Use plain ones, or convert the file to UTF-8 first.',
  );
}
