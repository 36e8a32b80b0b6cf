import { existsSync, realpathSync } from 'node:fs';
import { mkdir, readdir, readlink, realpath } from 'node:fs/promises';
import { basename, join, relative, resolve, sep } from 'node:path';
import { readRegularFileSync } from '#node/files';
import { type PluginManifest, pluginFolderName, validateManifest } from '#shared/plugins';
import { withoutMark } from '#shared/values';
import { repairImportedExtensionWrapper } from '../imported/wrapper.ts';

const MANIFEST = 'manifest.json';
const MAX_MANIFEST_BYTES = 1024 * 1024;

/**
 * The content of a plugin's manifest, before any check. Read at once: who asks first to load or end a
 * plugin has the first turn.
 */
export function readRawManifest(folder: string): unknown {
  const file = join(folder, MANIFEST);
  if (!existsSync(file)) throw new Error('PLUGIN_INVALID: manifest.json missing');
  const { bytes } = readRegularFileSync(file, MAX_MANIFEST_BYTES);
  return JSON.parse(withoutMark(bytes.toString('utf8')));
}

export function readManifest(folder: string): PluginManifest {
  repairImportedExtensionWrapper(folder);
  const checked = validateManifest(readRawManifest(folder));
  if (!checked.ok) throw new Error(`PLUGIN_INVALID: ${checked.error}`);
  return checked.manifest;
}

/** Finds the plugin's main module, which must not lie elsewhere, not even by a link. */
export function assertMainModule(folder: string, main: string): void {
  const file = resolve(folder, main);
  const isInside = (path: string) => path.startsWith(folder + sep);
  if (!isInside(file)) {
    throw new Error('PLUGIN_INVALID: main entry must stay inside the plugin directory');
  }
  if (!existsSync(file)) throw new Error('PLUGIN_LOAD_FAILED: main entry missing');
  if (!isInside(realpathSync(file))) {
    throw new Error('PLUGIN_INVALID: main entry must stay inside the plugin directory');
  }
}

async function leadsInto(link: string, folder: string): Promise<boolean> {
  try {
    const end = await realpath(link);
    return end === folder || end.startsWith(folder + sep);
  } catch {
    // To nowhere, which may be a place later. Beside itself it does no harm: so some editors note who is
    // changing a file, and take the link away again.
    const target = await readlink(link).catch(() => '');
    return target === basename(target);
  }
}

/**
 * Refuses a folder with a link that leads out of it. The runtime follows links, so the plugin would read
 * whatever lies there. (Packages hold no links.)
 */
export async function assertNoWayOut(folder: string): Promise<void> {
  const below = [folder];
  for (let next = below.pop(); next !== undefined; next = below.pop()) {
    // Folder by folder: a recursive list follows links.
    for (const entry of await readdir(next, { withFileTypes: true })) {
      const path = join(next, entry.name);
      if (entry.isDirectory()) below.push(path);
      if (!entry.isSymbolicLink() || (await leadsInto(path, folder))) continue;
      const name = relative(folder, path);
      throw new Error(`PLUGIN_INVALID: a link leads out of the plugin's folder: ${name}`);
    }
  }
}

export const shareFolder = (one: string, other: string) =>
  pluginFolderName(one).toLowerCase() === pluginFolderName(other).toLowerCase();

export const pluginDataDir = (dataDir: string, pluginId: string) =>
  join(dataDir, 'plugins', 'data', pluginFolderName(pluginId));

/** Makes the folder for the plugin's own files, and answers its path without links. */
export async function preparePluginDataDir(dataDir: string, pluginId: string): Promise<string> {
  const folder = pluginDataDir(dataDir, pluginId);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  return realpath(folder);
}
