import { isAbsolute, relative, sep } from 'node:path';

/** Whether a path is the folder or lies below it. Both must be free of links to tell the truth. */
export function pathIsWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * Windows writes long paths with a prefix that other programs do not understand. Takes it off a
 * path on a drive; network paths need theirs.
 */
export function stripWinLongPrefix(path: string, platform: string = process.platform): string {
  return platform === 'win32' && /^(?:\\\\\?\\|\/\/\?\/).:[\\/]/.test(path) ? path.slice(4) : path;
}
