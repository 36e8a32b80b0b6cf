import { closeSync, constants, fstatSync, openSync, readSync, type Stats, statSync } from 'node:fs';
import { open, realpath, stat } from 'node:fs/promises';
import { CodedError } from '#shared/errors';
import { pathIsWithin } from './path-is-within.ts';

/** The beginning of a file at the time of reading. */
export interface FileStart {
  bytes: Buffer;
  /** False when the file went on. */
  isWhole: boolean;
}

/** Opening a pipe would else wait for somebody to write to it. Windows has neither. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

const PIECE_BYTES = 1024 * 1024;

function requireRegular(entry: Stats, path: string): Stats {
  if (entry.isFile()) return entry;
  throw new CodedError('UNSUPPORTED', `${path} is no regular file`);
}

/** Fails as reading would when nothing is there, or something else than a file. */
export const requireRegularFile = async (path: string) => requireRegular(await stat(path), path);

const startOf = (bytes: Buffer, maxBytes: number): FileStart => ({
  bytes: bytes.subarray(0, maxBytes),
  isWhole: bytes.length <= maxBytes,
});

/**
 * Reads a file that anybody may have put there, up to a limit. A pipe, a device or a link to one
 * would never end, and keep a thread for ever: they are refused. So is what takes the file's place
 * between the look and the reading.
 */
export async function readRegularFile(path: string, maxBytes: number): Promise<FileStart> {
  // With some devices, opening them does something already.
  await requireRegularFile(path);
  const file = await open(path, FLAGS);
  try {
    requireRegular(await file.stat(), path);
    const pieces: Buffer[] = [];
    const options = { autoClose: false, end: maxBytes, highWaterMark: PIECE_BYTES };
    for await (const piece of file.createReadStream(options)) pieces.push(piece);
    return startOf(Buffer.concat(pieces), maxBytes);
  } finally {
    await file.close();
  }
}

/** `readRegularFile` for the few places that cannot wait. */
export function readRegularFileSync(path: string, maxBytes: number): FileStart {
  requireRegular(statSync(path), path);
  const file = openSync(path, FLAGS);
  try {
    requireRegular(fstatSync(file), path);
    const bytes = Buffer.alloc(maxBytes + 1);
    let length = 0;
    for (let read = -1; read !== 0 && length < bytes.length; length += read) {
      read = readSync(file, bytes, length, bytes.length - length, null);
    }
    return startOf(bytes.subarray(0, length), maxBytes);
  } finally {
    closeSync(file);
  }
}

/**
 * Reads a file of a project. A link may not lead out of the project: whoever made the project would
 * choose which of the user's files is read.
 */
export async function readProjectFile(root: string, path: string, maxBytes: number) {
  const [folder, file] = await Promise.all([realpath(root), realpath(path)]);
  if (pathIsWithin(folder, file)) return await readRegularFile(file, maxBytes);
  throw new CodedError('PATH_OUTSIDE_WORKSPACE', `${path} leads out of the project`);
}
