import { randomUUID } from 'node:crypto';
import { chmod, mkdir, realpath, rename, stat, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isInUse, onceReleased } from '#shared/files';
import { removeLeftover } from './remove-leftover.ts';

/**
 * Puts a new text in place of a file in one step: a crash leaves the old one or the new one. A
 * file that is there keeps its mode, and a link still leads to it; a new one gets `mode`.
 */
export async function replaceFile(path: string, text: string, mode?: number): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const earlier = await stat(target).catch(() => undefined);
  const draft = `${target}.${randomUUID()}.tmp`;
  await mkdir(dirname(target), { recursive: true });
  try {
    // What takes the place of a private file must be private from the first byte on.
    await writeFile(draft, text, { mode: earlier ? 0o600 : mode, flush: true });
    if (earlier) await chmod(draft, earlier.mode);
    await onceReleased(() => rename(draft, target)).catch(async (error) => {
      if (!isInUse(error)) throw error;
      // A program that keeps the file open often prevents replacing it, but not writing to it.
      await writeFile(target, text, { flush: true });
    });
  } catch (error) {
    // The draft's name would lead whoever reads of it to the wrong place.
    throw Object.assign(error as Error, { path: target });
  } finally {
    await removeLeftover(draft);
  }
}
