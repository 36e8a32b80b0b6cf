import { realpath, stat } from 'node:fs/promises';
import { extname, isAbsolute, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isOnOtherServer, pathIsWithin, wayToServer } from '#node/files';

/** A "file:" address, or a text that reads like a path. */
function pathOf(text: string): string | undefined {
  if (/^file:/i.test(text)) return fileURLToPath(text);
  const isPath = isAbsolute(text) || /^\.{1,2}[\\/]/.test(text) || extname(text) !== '';
  return isPath ? text : undefined;
}

/**
 * The file that a text from a chat means, with all links followed; null unless it is a file inside
 * the root.
 */
export async function resolveLocalFile(text: string, root: string): Promise<string | null> {
  try {
    const path = pathOf(text);
    if (!path) return null;
    const place = resolve(root, path);
    if (await wayToServer(place, (way) => isOnOtherServer(way, root))) return null;
    const [folder, file] = await Promise.all([realpath(root), realpath(place)]);
    return pathIsWithin(folder, file) && (await stat(file)).isFile() ? file : null;
  } catch {
    return null;
  }
}
