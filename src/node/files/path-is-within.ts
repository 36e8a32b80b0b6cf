import { isAbsolute, relative, sep } from 'node:path';

/** Whether a path is the folder or lies below it. Both must be free of links to tell the truth. */
export function pathIsWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
