import { readlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, parse, resolve, sep, win32 } from 'node:path';
import type { ToolSession } from '../ports.ts';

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
 * The path on a server to which a path leads, when the session has nothing there yet. Such a server
 * may be anybody's: it must not be asked about anything before the user has allowed the call.
 */
export async function placeOnStrangeServer(
  session: ToolSession,
  path: string,
): Promise<string | undefined> {
  if (process.platform !== 'win32') return undefined;
  const { projectPath, otherRoots = [], scratchPath } = session;
  const own = new Set(
    [projectPath ?? scratchPath, ...otherRoots, scratchPath, homedir()].map((root) =>
      shareOf(root),
    ),
  );
  return wayToServer(path, (place) => {
    const share = shareOf(place);
    return share !== undefined && !own.has(share);
  });
}
