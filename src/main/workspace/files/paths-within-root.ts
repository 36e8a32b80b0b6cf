import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pathIsWithin } from '#node/files';

/** The place behind all links; nothing when it is gone, or outside of the root. */
export async function resolveRealPathWithinRoot(
  root: string,
  path: string,
): Promise<string | undefined> {
  const paths = await Promise.all([realpath(root), realpath(join(root, path))]).catch(() => null);
  return paths && pathIsWithin(...paths) ? paths[1] : undefined;
}

/** The same for something that is about to be written, and whose folders may be missing as well. */
export async function resolveRealPathForCreateWithinRoot(
  root: string,
  path: string,
): Promise<string | undefined> {
  const folder = await realpath(root).catch(() => undefined);
  if (!folder) return undefined;
  let missing = '';
  for (let place = join(root, path); ; place = dirname(place)) {
    const found = await realpath(place).catch(() => undefined);
    if (found) {
      const target = join(found, missing);
      return pathIsWithin(folder, target) ? target : undefined;
    }
    // Writing would follow a link that leads nowhere yet, wherever it leads.
    const isLink = await lstat(place).catch(() => undefined);
    if (isLink || dirname(place) === place) return undefined;
    missing = join(basename(place), missing);
  }
}
