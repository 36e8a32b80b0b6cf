import { randomUUID } from 'node:crypto';
import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/**
 * Puts new content in place of a file in one step: readers see the old bytes or the new ones, and
 * a failure leaves the old file. Its mode and owner stay. Missing folders are made; the answer is
 * the topmost one that was.
 */
export async function replaceFile(path: string, bytes: Buffer): Promise<string | undefined> {
  const folder = dirname(path);
  const madeFolder = await mkdir(folder, { recursive: true });
  const earlier = await stat(path).catch(() => undefined);
  const draft = join(folder, `.${randomUUID()}.tmp`);
  try {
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
    await rename(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
  return madeFolder;
}
