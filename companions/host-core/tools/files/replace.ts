import { mkdir, open, rename, stat, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { readRegularFile, withoutDevicePrefix } from '#node/files';
import { CodedError } from '#shared/errors';
import { isInUse, onceReleased } from '#shared/files';
import { MAX_HOST_STDIN_LINE_BYTES } from '#shared/rpc';
import type { Drafts } from './drafts.ts';

/**
 * Puts new content in place of a file in one step: readers see the old bytes or the new ones, and
 * a failure leaves the old file. Its mode and owner stay. Missing folders are made; the answer is
 * the topmost one that was.
 *
 * Writing takes a moment, in which somebody may save the file. Unless it still holds the bytes of
 * `before`, or is still missing for null, it is left alone: a `CodedError` says so.
 */
export type ReplaceUnchanged = (
  path: string,
  before: Buffer | null,
  bytes: Buffer,
) => Promise<string | undefined>;

/** Null where nothing is; nothing for what no change of the agent can have left there. */
export async function contentOf(path: string): Promise<Buffer | null | undefined> {
  try {
    const { bytes, isWhole } = await readRegularFile(path, MAX_HOST_STDIN_LINE_BYTES);
    return isWhole ? bytes : undefined;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    if (error instanceof CodedError) return undefined;
    throw error;
  }
}

export const isSameContent = (one: Buffer | null, other: Buffer | null | undefined) =>
  one && other ? one.equals(other) : one === other;

async function writeDraft(draft: string, path: string, bytes: Buffer): Promise<void> {
  const earlier = await stat(path).catch(() => undefined);
  // What takes the place of a private file must be private from the first byte on.
  const file = await open(draft, 'wx', earlier && 0o600);
  try {
    await file.writeFile(bytes);
    if (earlier) {
      const made = await file.stat();
      if (made.uid !== earlier.uid || made.gid !== earlier.gid) {
        // Only an administrator may give files away; for others the copy stays theirs.
        await file.chown(earlier.uid, earlier.gid).catch(() => {});
      }
      await file.chmod(earlier.mode & 0o7777);
    }
    await file.sync();
  } finally {
    await file.close();
  }
}

export function createReplaceUnchanged(drafts: Drafts): ReplaceUnchanged {
  return async (path, before, bytes) => {
    const madeFolder = await mkdir(dirname(path), { recursive: true });
    const draft = drafts.begin(path);
    try {
      await writeDraft(draft, path, bytes);
      await onceReleased(async () => {
        if (!isSameContent(before, await contentOf(path))) {
          throw new CodedError(
            'CONFLICT',
            `${path} was changed at this very moment, and not by you. Read it again.`,
          );
        }
        await rename(draft, path);
      }).catch(async (error) => {
        if (!isInUse(error)) throw error;
        // A program that keeps the file open often prevents replacing it, but not writing to it.
        await writeFile(path, bytes, { flush: true });
      });
    } catch (error) {
      // The draft's name would lead whoever reads of it to the wrong place.
      throw Object.assign(error as Error, { path });
    } finally {
      await drafts.end(draft);
    }
    // Windows answers with the prefix of long paths.
    return madeFolder && withoutDevicePrefix(madeFolder);
  };
}
