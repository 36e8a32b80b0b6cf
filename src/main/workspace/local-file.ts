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
 * The real path of what lies in the root; null for all else. A link may lead to another server, which
 * is asked about nothing.
 */
export async function realPathWithin(path: string, root: string): Promise<string | null> {
  if (await wayToServer(path, (way) => isOnOtherServer(way, root))) return null;
  const [folder, real] = await Promise.all([realpath(root), realpath(path)]);
  return pathIsWithin(folder, real) ? real : null;
}

/**
 * The file that a text from a chat means, with all links followed; null unless it is a file inside
 * the root.
 */
export async function resolveLocalFile(text: string, root: string): Promise<string | null> {
  try {
    const path = pathOf(text);
    if (!path) return null;
    const file = await realPathWithin(resolve(root, path), root);
    return file && (await stat(file)).isFile() ? file : null;
  } catch {
    return null;
  }
}
