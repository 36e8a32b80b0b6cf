import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CodedError } from '#shared/errors';
import { createPackageNameCheck } from '#shared/plugins';
import type { PackageFile } from './archive.ts';
import { invalidPackage } from './invalid.ts';

const MAX_FILES = 2000;
/** Of all files together, as they lie on the disk. */
export const MAX_PLUGIN_BYTES = 50 * 1024 * 1024;

/** Writes a plugin's files into a new folder. What is there after a failure is for the caller to remove. */
export async function writeFiles(files: AsyncIterable<PackageFile>, folder: string): Promise<void> {
  const nameFault = createPackageNameCheck();
  let count = 0;
  let bytes = 0;
  await mkdir(folder, { recursive: true });
  for await (const file of files) {
    count += 1;
    bytes += file.size;
    if (count > MAX_FILES || bytes > MAX_PLUGIN_BYTES) {
      throw new CodedError('PLUGIN_INVALID', 'a plugin may have 2000 files and 50 MB at most');
    }
    const fault = nameFault(file.path);
    if (fault !== undefined) throw invalidPackage(fault);
    const path = join(folder, file.path);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, await file.read(), { flag: 'wx' });
  }
}
