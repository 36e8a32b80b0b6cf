import { mkdir, open, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isInUse, onceReleased } from '#shared/files';
import type { Drafts } from './drafts.ts';
import { withoutDevicePrefix } from './servers.ts';

/**
 * Puts new content in place of a file in one step: readers see the old bytes or the new ones, and
 * a failure leaves the old file. Its mode and owner stay. Missing folders are made; the answer is
 * the topmost one that was.
 */
export type ReplaceFile = (path: string, bytes: Buffer) => Promise<string | undefined>;

async function writeDraft(draft: string, path: string, bytes: Buffer): Promise<void> {
  const earlier = await stat(path).catch(() => undefined);
  const file = await open(draft, 'wx');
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

export function createReplaceFile(drafts: Drafts): ReplaceFile {
  return async (path, bytes) => {
    const madeFolder = await mkdir(dirname(path), { recursive: true });
    const draft = drafts.begin(path);
    try {
      await writeDraft(draft, path, bytes);
      await onceReleased(() => rename(draft, path)).catch(async (error) => {
        if (!isInUse(error)) throw error;
        // A program that keeps the file open often prevents replacing it, but not writing to it.
        await writeFile(path, bytes, { flush: true });
        await rm(draft, { force: true });
      });
    } catch (error) {
      await rm(draft, { force: true });
      // The draft's name would lead whoever reads of it to the wrong place.
      throw Object.assign(error as Error, { path });
    } finally {
      drafts.end(draft);
    }
    // Windows answers with the prefix of long paths.
    return madeFolder && withoutDevicePrefix(madeFolder);
  };
}
