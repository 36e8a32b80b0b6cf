import { constants, type Stats } from 'node:fs';
import { open, realpath, stat } from 'node:fs/promises';
import { CodedError } from '#shared/errors';
import { pathIsWithin } from './paths.ts';

/** The beginning of a file at the time of reading. */
export interface FileStart {
  bytes: Buffer;
  /** False when the file went on. */
  isWhole: boolean;
}

/** Opening a pipe would else wait for somebody to write to it. Windows has neither. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

function requireRegular(entry: Stats, path: string): Stats {
  if (entry.isFile()) return entry;
  throw new CodedError('UNSUPPORTED', `${path} is no regular file`);
}

/** Fails as reading would when nothing is there, or something else than a file. */
export const requireRegularFile = async (path: string) => requireRegular(await stat(path), path);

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
    const stream = file.createReadStream({ autoClose: false, end: maxBytes });
    for await (const piece of stream) pieces.push(piece);
    const bytes = Buffer.concat(pieces);
    return { bytes: bytes.subarray(0, maxBytes), isWhole: bytes.length <= maxBytes };
  } finally {
    await file.close();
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
