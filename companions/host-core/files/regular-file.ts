import { closeSync, constants, fstatSync, openSync, readSync, type Stats, statSync } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { CodedError } from '#shared/errors';

/** The beginning of a file at the time of reading. */
export interface FileStart {
  bytes: Buffer;
  /** False when the file went on. */
  isWhole: boolean;
}

/** Opening a pipe would else wait for somebody to write to it. Windows has neither. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

const PIECE_BYTES = 1024 * 1024;

function requireRegular(entry: Stats, path: string) {
  if (entry.isFile()) return;
  throw new CodedError('UNSUPPORTED', `${path} is no regular file.`);
}

/** Fails as reading would when nothing is there, or something else than a file. */
export async function requireRegularFile(path: string): Promise<void> {
  requireRegular(await stat(path), path);
}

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
