import { createHash } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { inspect, type PluginCheckResult } from './check.ts';
import { buildStoreZip, type ZipEntry } from './store-zip.ts';

export interface PluginPackResult {
  packagePath: string;
  fileName: string;
  byteLength: number;
  /** SHA-256 of the package. */
  shasum: string;
  fileCount: number;
  /** Files with credentials, which were left out. */
  skipped: string[];
  check: PluginCheckResult;
}

/** Versions that may stand in the package's name. */
const PACKAGE_VERSION = /^[A-Za-z0-9][A-Za-z0-9._+-]*$/;

/** Checks a plugin and writes its package, by default into its folder "dist". */
export async function pack(
  folder: string,
  { outDir }: { outDir?: string } = {},
): Promise<PluginPackResult> {
  const { result: checked, selection } = await inspect(folder);
  const { dir, manifest, errors } = checked;
  if (!checked.ok || !manifest || !selection) {
    throw new Error(`plugin check failed: ${errors.map(({ message }) => message).join('; ')}`);
  }
  if (!PACKAGE_VERSION.test(manifest.version)) {
    throw new Error(`plugin version "${manifest.version}" cannot name a package file`);
  }

  const entries: ZipEntry[] = [];
  for (const { path, absolutePath } of selection.files) {
    entries.push({ name: path, data: await readFile(absolutePath) });
  }
  const archive = buildStoreZip(entries);
  const target = outDir === undefined ? join(dir, 'dist') : resolve(outDir);
  const fileName = `${manifest.id}-${manifest.version}.wexaplug`;
  const packagePath = join(target, fileName);
  await mkdir(target, { recursive: true });
  await writeFile(packagePath, archive);
  return {
    packagePath,
    fileName,
    byteLength: archive.length,
    shasum: createHash('sha256').update(archive).digest('hex'),
    fileCount: entries.length,
    skipped: selection.skippedSecrets,
    check: checked,
  };
}
