/*
 * Turns one folder into a sorted list of entries. The path is first resolved to its real place
 * inside the root. Then each name is looked at in parallel and gives an array of one entry or
 * none, so that flattening drops whatever is ignored, gone or neither file nor folder.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { DirEntry } from '#shared/ipc';
import { isIgnoredName } from './ignored-names.ts';
import { resolveRealPathWithinRoot } from './paths-within-root.ts';

async function entryOf(name: string, target: string): Promise<DirEntry[]> {
  // A file deleted since the folder was read ends up undefined here and is left out, instead of
  // failing the whole list.
  const found = await stat(target).catch(() => undefined);
  if (found?.isDirectory()) return [{ name, kind: 'dir', size: 0 }];
  return found?.isFile() ? [{ name, kind: 'file', size: found.size }] : [];
}

/** Lists a folder of a project, folders first. Links that lead out of the project are left out. */
export async function listDir(root: string, path: string): Promise<DirEntry[]> {
  const folder = await resolveRealPathWithinRoot(root, path);
  if (!folder) throw new Error('path escapes workspace root');
  const found = await readdir(folder, { withFileTypes: true });
  const entries = await Promise.all(
    found.map(async (entry): Promise<DirEntry[]> => {
      const { name } = entry;
      if (isIgnoredName(name)) return [];
      if (entry.isDirectory()) return [{ name, kind: 'dir', size: 0 }];
      if (!entry.isSymbolicLink()) return entryOf(name, join(folder, name));
      // Joined to `path`, not `folder`, as the resolver puts the root in front itself.
      const target = await resolveRealPathWithinRoot(root, join(path, name));
      return target ? entryOf(name, target) : [];
    }),
  );
  const { compare } = new Intl.Collator();
  return entries
    .flat()
    .sort((left, right) =>
      left.kind === right.kind ? compare(left.name, right.name) : left.kind === 'dir' ? -1 : 1,
    );
}
