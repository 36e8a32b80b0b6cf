import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFile } from '#node/files';
import type { PackageFile } from './archive.ts';
import { invalidPackage } from './invalid.ts';

/** Folders of the author's own tools, which are never part of a plugin. */
const LEFT_OUT = new Set(['.git', 'node_modules']);

/** The files of a folder that holds a plugin. Links are refused, as in a package. */
export async function* filesOfFolder(root: string, below = ''): AsyncGenerator<PackageFile> {
  for (const entry of await readdir(join(root, below), { withFileTypes: true })) {
    if (LEFT_OUT.has(entry.name)) continue;
    const path = below ? `${below}/${entry.name}` : entry.name;
    if (entry.isDirectory()) {
      yield* filesOfFolder(root, path);
      continue;
    }
    if (!entry.isFile()) throw invalidPackage(`the folder holds a link or a special file: ${path}`);
    const { size } = await stat(join(root, path));
    yield {
      path,
      size,
      async read() {
        const { bytes } = await readRegularFile(join(root, path), size + 1);
        if (bytes.length !== size) throw invalidPackage(`${path} changed while it was copied`);
        return bytes;
      },
    };
  }
}
