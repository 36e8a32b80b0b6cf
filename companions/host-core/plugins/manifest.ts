/*
 * Reads and checks a plugin's manifest, either from a folder on disk or from the files of a
 * package before they are written. Both ways end in the same check, so they accept the same
 * manifests, and failures to find, parse or validate one become invalid-package errors.
 */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFile } from '#node/files';
import { messageOf } from '#shared/errors';
import {
  isExternalThemeAssetPath,
  normalizeThemeAssetPath,
  PLUGIN_ID_PATTERN,
  type PluginManifest,
  validateManifest,
} from '#shared/plugins';
import { withoutMark } from '#shared/values';
import type { PackageFile } from './package/archive.ts';
import { invalidPackage } from './package/invalid.ts';

const MANIFEST = 'manifest.json';
const MAX_MANIFEST_BYTES = 1024 * 1024;

function parse(text: string): unknown {
  try {
    return JSON.parse(withoutMark(text));
  } catch (error) {
    throw invalidPackage(`manifest.json is not valid JSON: ${messageOf(error)}`);
  }
}

function checked(text: string): PluginManifest {
  const result = validateManifest(parse(text));
  if (!result.ok) throw invalidPackage(result.error);
  // Checked on top of the general validation, because the installer builds a folder name from the
  // id.
  if (PLUGIN_ID_PATTERN.test(result.manifest.id)) return result.manifest;
  throw invalidPackage('manifest.id must be a lowercase dotted id such as "acme.notes"');
}

const missing = () => invalidPackage('manifest.json missing');

/** The checked manifest of a plugin's folder. Fails with "PLUGIN_INVALID". */
export async function readManifest(folder: string): Promise<PluginManifest> {
  // Any failure to read is reported as a missing manifest, including a file over the size limit.
  const file = await readRegularFile(join(folder, MANIFEST), MAX_MANIFEST_BYTES).catch(() => {
    throw missing();
  });
  return checked(file.bytes.toString('utf8'));
}

/** The same for files that are not written yet. */
export async function manifestAmong(files: AsyncIterable<PackageFile>): Promise<PluginManifest> {
  // Only a manifest at the top level counts: "sub/manifest.json" is passed over. The contents are
  // read for the match alone, and returning ends the iteration early.
  for await (const { path, size, read } of files) {
    if (path !== MANIFEST || size > MAX_MANIFEST_BYTES) continue;
    return checked((await read()).toString('utf8'));
  }
  throw missing();
}

/** Further demands on a plugin that is copied, beyond those on its manifest. */
export async function requireInstallable(folder: string, manifest: PluginManifest): Promise<void> {
  // A failed stat and a path that names a folder both end in the same error.
  const main = await stat(join(folder, manifest.main)).catch(() => undefined);
  if (!main?.isFile()) throw invalidPackage(`manifest.main "${manifest.main}" does not exist`);
  const assets = (manifest.contributes?.themes ?? []).flatMap((theme) => theme.assets ?? []);
  // Finds the first asset that, once normalized, is neither empty nor external; the error quotes
  // it as the author wrote it.
  const relative = assets.find((asset) => {
    const path = normalizeThemeAssetPath(asset);
    return path !== '' && !isExternalThemeAssetPath(path);
  });
  if (relative !== undefined) {
    throw invalidPackage(`the theme asset "${relative}" must be an absolute path`);
  }
}
