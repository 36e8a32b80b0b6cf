import { Buffer, isUtf8 } from 'node:buffer';
import { stat } from 'node:fs/promises';
import { detect } from 'chardet';
import iconv from 'iconv-lite';
import { CodedError } from '#shared/errors';
import { readRegularFile } from '../../files/regular-file.ts';
import type { Place } from './places.ts';

/** Larger files are for searches and commands; reading them whole would only fill the memory. */
const MAX_FILE_BYTES = 16 * 1024 * 1024;

/** How far into a file binary content is looked for. */
const SNIFFED_BYTES = 8000;

/** The bits of a file's mode of which a write-protected one has none. */
const ANYBODY_WRITES = 0o222;

/** Telling one encoding from another takes long, and gets no better with more. */
const DETECTED_BYTES = 64 * 1024;

export interface Encoding {
  name: string;
  /** The mark at the file's beginning; empty for most files. */
  mark: Buffer;
}

export interface TextFile {
  bytes: Buffer;
  text: string;
  encoding: Encoding;
}

const UTF_8: Encoding = { name: 'utf8', mark: Buffer.alloc(0) };

const MARKED_ENCODINGS: Encoding[] = [
  { name: 'utf8', mark: Buffer.from([0xef, 0xbb, 0xbf]) },
  { name: 'utf-16le', mark: Buffer.from([0xff, 0xfe]) },
  { name: 'utf-16be', mark: Buffer.from([0xfe, 0xff]) },
];

/** Control characters that texts don't have; tab, line breaks, form feed and escape are common. */
const isBinaryByte = (byte: number) =>
  byte < 9 || (byte > 13 && byte < 32 && byte !== 27) || byte === 11;

const decode = (bytes: Buffer, { name, mark }: Encoding) =>
  iconv.decode(bytes.subarray(mark.length), name, { stripBOM: false });

const encode = (text: string, { name, mark }: Encoding) =>
  Buffer.concat([mark, iconv.encode(text, name)]);

/** The text around the first letter beyond ASCII, which shows the encoding best. */
function tellingPart(bytes: Buffer): Buffer {
  const first = bytes.findIndex((byte) => byte > 127);
  return bytes.subarray(Math.max(0, first - DETECTED_BYTES / 2), first + DETECTED_BYTES / 2);
}

/** The text in its encoding, or nothing for binary content. What is read, is written back alike. */
function decoded(bytes: Buffer): Omit<TextFile, 'bytes'> | undefined {
  const as = (encoding: Encoding) => ({ text: decode(bytes, encoding), encoding });
  const marked = MARKED_ENCODINGS.find(({ mark }) => bytes.subarray(0, mark.length).equals(mark));
  if (marked) return as(marked);
  if (bytes.subarray(0, SNIFFED_BYTES).some(isBinaryByte)) return undefined;
  if (isUtf8(bytes)) return as(UTF_8);
  const guess = detect(tellingPart(bytes));
  for (const name of guess && iconv.encodingExists(guess) ? [guess, 'latin1'] : ['latin1']) {
    const read = as({ name, mark: UTF_8.mark });
    if (encode(read.text, read.encoding).equals(bytes)) return read;
  }
  return undefined;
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
  const read = decoded(bytes);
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
export function encodeText(text: string, encoding: Encoding = UTF_8): Buffer {
  const bytes = encode(text, encoding);
  if (encoding.name !== UTF_8.name && decode(bytes, encoding) !== text) {
    throw new CodedError(
      'UNSUPPORTED',
      `The file is written in ${encoding.name}, which lacks some of the new characters. ` +
        'Use plain ones, or convert the file to UTF-8 first.',
    );
  }
  return bytes;
}
