/*
 * Answers the file picker's questions about the disk: what a folder holds, what a typed name leads
 * to, and the making of a new folder. Every path goes through `absolute` first, so typed texts may
 * be relative or begin with "~". A folder that cannot be read still gives a listing, with an error
 * word in place of entries, while a failure to make a folder reaches the caller.
 */
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { Listing, PanelServices } from '../panels/content.ts';

/**
 * Numbers within names count as numbers: "file2" comes before "file10".
 */
const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}

/** "~" at the beginning is the user's home folder. */
function absolute(text: string, from = homedir()): string {
  // "~/Music" is replaced but "~music" stays a plain name. The replacement is a function so that a
  // "$" in the home path is taken literally.
  return resolve(
    from,
    text.replace(/^~(?=$|[\\/])/, () => homedir()),
  );
}

const REASONS: Record<string, Listing['error']> = {
  ENOENT: 'isMissing',
  ENOTDIR: 'isNoFolder',
  EACCES: 'isForbidden',
  EPERM: 'isForbidden',
};

/** The disk, as the layer's own file picker sees it. */
export const folderServices: PanelServices = {
  async list(asked) {
    const folder = absolute(asked);
    // At the root, dirname gives the folder itself, which is how the top is recognised and
    // `parent` left out.
    const parent = dirname(folder);
    const listing: Listing = {
      folder,
      parent: parent === folder ? undefined : parent,
      entries: [],
    };
    try {
      const found = await readdir(folder, { withFileTypes: true });
      listing.entries = await Promise.all(
        found.map(async (entry) => {
          const path = join(folder, entry.name);
          // A link counts as what it leads to.
          const leads = entry.isSymbolicLink() ? await isFolder(path) : entry.isDirectory();
          return { name: entry.name, path, isFolder: leads };
        }),
      );
      // Folders first: for a file `a` and a folder `b` the difference is 1, which puts `b` ahead;
      // equals go by name.
      listing.entries.sort(
        (a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name),
      );
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      listing.error = REASONS[code] ?? 'isUnreadable';
    }
    return listing;
  },
  async makeFolder(parent, name) {
    const path = absolute(name, parent);
    // Not recursive, so it fails when the name is taken already or the parent is missing.
    await mkdir(path);
    return path;
  },
  async locate(folder, name) {
    const path = absolute(name, folder);
    const found = await stat(path).catch(() => undefined);
    if (!found) return { path, is: 'nothing' };
    return { path, is: found.isDirectory() ? 'folder' : 'file' };
  },
};
