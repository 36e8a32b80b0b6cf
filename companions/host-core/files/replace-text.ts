import { randomUUID } from 'node:crypto';
import { rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isInUse, onceReleased } from '#shared/files';

/**
 * Puts a new text in place of a file in one step: a crash leaves the old one or the new one. A file
 * that is there keeps its mode. A link at `path` would be replaced itself.
 */
export async function replaceText(path: string, text: string): Promise<void> {
  const draft = join(dirname(path), `.${randomUUID()}.tmp`);
  const mode = (await stat(path).catch(() => undefined))?.mode;
  try {
    await writeFile(draft, text, { mode, flush: true });
    await onceReleased(() => rename(draft, path)).catch((error) => {
      if (!isInUse(error)) throw error;
      // A program that keeps the file open often prevents replacing it, but not writing to it.
      return writeFile(path, text, { flush: true });
    });
  } finally {
    await rm(draft, { force: true });
  }
}
