import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeniedFsPath } from '#shared/plugins';

export const MAX_PACKAGE_FILES = 2000;
export const MAX_PACKAGE_BYTES = 50 * 1024 * 1024;

export interface PluginFile {
  /** Below the plugin's folder, with "/" on every system. */
  path: string;
  absolutePath: string;
  size: number;
}

export interface PluginFolder {
  /** Folders come at their place among the files, and names by their code units. */
  files: PluginFile[];
  /** Links to files and to folders. None is followed. */
  symlinks: string[];
  /** Set when there are more files than a package may have; the walk ended there. */
  truncated: boolean;
}

export interface PackageSelection {
  files: PluginFile[];
  totalBytes: number;
  /** Files with credentials, which nobody wants to publish. */
  skippedSecrets: string[];
}

/** Folders of the author's tools, which do not belong to the plugin. */
const IGNORED_DIR_NAMES = ['.git', 'node_modules'];

const compareByCodeUnit = (a: string, b: string) => (a < b ? -1 : 1);

/** Whether a regular file is there, also at the end of a link. */
export const fileExists = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );

/** Lists what lies in a plugin's folder, always in the same order. */
export async function walkPluginDir(root: string): Promise<PluginFolder> {
  const found: PluginFolder = { files: [], symlinks: [], truncated: false };

  async function walk(folder: string, prefix: string): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true });
    for (const entry of entries.sort((a, b) => compareByCodeUnit(a.name, b.name))) {
      if (IGNORED_DIR_NAMES.includes(entry.name)) continue;
      const path = `${prefix}${entry.name}`;
      const absolutePath = join(folder, entry.name);
      if (entry.isSymbolicLink()) found.symlinks.push(path);
      if (entry.isDirectory()) await walk(absolutePath, `${path}/`);
      if (entry.isFile()) {
        found.truncated = found.files.length === MAX_PACKAGE_FILES;
        if (!found.truncated) {
          found.files.push({ path, absolutePath, size: (await lstat(absolutePath)).size });
        }
      }
      if (found.truncated) return;
    }
  }

  await walk(root, '');
  return found;
}

/** Earlier packages lie there, and must not end up in the next one. */
const isPackageOutputPath = (path: string) => path === 'dist' || path.startsWith('dist/');

const isSecretFilePath = (path: string) => isDeniedFsPath(path) || /\.key$/i.test(path);

/** Chooses what goes into the package. */
export function selectPackageFiles(all: readonly PluginFile[]): PackageSelection {
  const candidates = all.filter(({ path }) => !isPackageOutputPath(path));
  const files = candidates.filter(({ path }) => !isSecretFilePath(path));
  return {
    files,
    totalBytes: files.reduce((sum, { size }) => sum + size, 0),
    skippedSecrets: candidates.map(({ path }) => path).filter(isSecretFilePath),
  };
}
