import { readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Files that the search reads in each folder before it looks at anything else there. */
const IGNORE_FILES = ['.gitignore', '.ignore', '.rgignore', '.git/info/exclude'];

/** Pipes wait for somebody to write, and devices go on for ever. */
const isEndless = (path: string) =>
  stat(path).then(
    (found) => !found.isFile() && !found.isDirectory(),
    () => false,
  );

async function endlessIn(folder: string): Promise<string | undefined> {
  for (const name of IGNORE_FILES) {
    const path = join(folder, name);
    if (await isEndless(path)) return path;
  }
  return undefined;
}

/**
 * The file that keeps a search in a folder from ever getting on, in the folder, below or above it.
 * It comes with an archive, or as a link with a clone.
 */
export async function findEndlessIgnoreFile(
  folder: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  for (let above = folder; above !== dirname(above); above = dirname(above)) {
    const found = await endlessIn(above);
    if (found) return found;
  }
  const folders = [folder];
  for (const path of folders) {
    if (signal.aborted) return undefined;
    const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
    const mayHold = entries.some(({ name }) => name === '.git' || IGNORE_FILES.includes(name));
    const found = mayHold && (await endlessIn(path));
    if (found) return found;
    for (const entry of entries) {
      if (entry.isDirectory() && entry.name !== '.git') folders.push(join(path, entry.name));
    }
  }
  return undefined;
}
