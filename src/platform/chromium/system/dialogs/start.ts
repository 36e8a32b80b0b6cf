import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, resolve } from 'node:path';

/** Splits the start of a dialog into a folder that exists and the file that is proposed in it. */
export async function splitStart(given = ''): Promise<{ folder: string; name: string }> {
  const isFolder = async (path: string) =>
    stat(path).then(
      (found) => found.isDirectory(),
      () => false,
    );
  const path = resolve(homedir(), given);
  if (await isFolder(path)) return { folder: path, name: '' };
  const folder = dirname(path);
  return { folder: (await isFolder(folder)) ? folder : homedir(), name: basename(path) };
}
