import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';

/** Opens nothing behind a link, and doesn't wait for a pipe. Windows has neither. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Reads a file that another program has written, whole. `path` has to be the file's own: fails when
 * a link is on the way, when the file has a second name, and when it changes meanwhile.
 */
export async function readUnchanged(
  path: string,
  isExpectedSize: (size: number) => boolean,
): Promise<Buffer> {
  const assertOwnPath = async () => {
    if ((await realpath(path)) !== path) throw new Error('The file lies behind a link');
  };
  await assertOwnPath();
  const file = await open(path, FLAGS);
  try {
    const before = await file.stat({ bigint: true });
    const size = Number(before.size);
    if (!before.isFile() || before.nlink !== 1n || !isExpectedSize(size)) {
      throw new Error('Media is not a bounded regular file');
    }
    const bytes = Buffer.alloc(size);
    for (let at = 0; at < size; ) {
      const { bytesRead } = await file.read(bytes, at, size - at, at);
      if (bytesRead === 0) throw new Error('Media changed during read');
      at += bytesRead;
    }
    const after = await file.stat({ bigint: true });
    const named = await lstat(path, { bigint: true });
    const isSame =
      (['size', 'ctimeNs', 'mtimeNs'] as const).every((time) => after[time] === before[time]) &&
      (['ino', 'dev'] as const).every((id) => named[id] === before[id]);
    if (!isSame) throw new Error('Media changed during read');
    await assertOwnPath();
    return bytes;
  } finally {
    await file.close();
  }
}
