import { readlink } from 'node:fs/promises';
import { dirname, join, parse, resolve, sep, win32 } from 'node:path';
import process from 'node:process';

const MAX_LINKS = 40;

/** Without what Windows allows before a path to say that it is to be taken as it is. */
export const withoutDevicePrefix = (path: string) =>
  path
    .replace(/^[\\/]{2}[?.][\\/]UNC[\\/]/i, '\\\\')
    .replace(/^[\\/]{2}[?.][\\/](?=[a-z]:(?:[\\/]|$))/i, '');

/**
 * The share of a server that an absolute path leads to, such as "\\server\share\". Windows signs in
 * to a server with the user's name and password as soon as anything is asked about such a path.
 */
export function shareOf(path: string, platform: string = process.platform): string | undefined {
  if (platform !== 'win32') return undefined;
  const { root } = win32.parse(win32.normalize(withoutDevicePrefix(path)));
  return root.startsWith('\\\\') ? root.toLowerCase() : undefined;
}

/**
 * The path on a server to which a path leads, by itself or by a link on its way. The disk is asked
 * about the way up to there, the server about nothing.
 */
export async function wayToServer(
  path: string,
  isOnServer: (path: string) => boolean,
  links = 0,
): Promise<string | undefined> {
  if (isOnServer(path)) return path;
  const { root } = parse(path);
  const names = path.slice(root.length).split(sep).filter(Boolean);
  let here = root;
  for (const [index, name] of names.entries()) {
    here = join(here, name);
    const target = await readlink(here).catch(() => undefined);
    if (target === undefined) continue;
    if (links >= MAX_LINKS) return undefined;
    const led = resolve(dirname(here), withoutDevicePrefix(target));
    return wayToServer(join(led, ...names.slice(index + 1)), isOnServer, links + 1);
  }
  return undefined;
}

/**
 * Whether a path names another server than a folder does. A page or a text from elsewhere could have
 * Windows send the user's password there.
 */
export function isOnOtherServer(path: string, folder: string, platform?: string): boolean {
  const share = shareOf(path, platform);
  return share !== undefined && share !== shareOf(folder, platform);
}
