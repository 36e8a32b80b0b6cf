import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { readRegularFile } from '#node/files';
import { type JsonRecord, record } from '#shared/values';

const MAX_MANIFEST_BYTES = 1024 * 1024;

const EXTENSION_FILE_EXTENSIONS = ['.ts', '.js', '.mjs', '.mts'];

const isExtensionFile = (name: string) =>
  EXTENSION_FILE_EXTENSIONS.includes(extname(name)) && !name.endsWith('.d.ts');

export interface PackageFacts {
  /** The extension's "package.json"; without members when there is none that can be read. */
  manifest: JsonRecord;
  /** The manifest's part about agents. */
  wexa: JsonRecord;
}

export async function readPackage(folder: string): Promise<PackageFacts> {
  let parsed: unknown;
  try {
    const { bytes } = await readRegularFile(join(folder, 'package.json'), MAX_MANIFEST_BYTES);
    parsed = JSON.parse(bytes.toString());
  } catch {
    // A manifest that can't be read declares nothing.
  }
  const manifest = record(parsed) ?? {};
  return { manifest, wexa: record(manifest.wexa) ?? {} };
}

/** The modules that a package declares, as far as they are there, or else its index. */
async function resolveExtensionEntries(folder: string): Promise<string[]> {
  const { extensions } = (await readPackage(folder)).wexa;
  const declared = (Array.isArray(extensions) ? extensions : [])
    .filter((path) => typeof path === 'string' && path)
    .map((path: string) => resolve(folder, path))
    .filter((path) => existsSync(path));
  if (declared.length > 0) return declared;
  const index = ['index.ts', 'index.js'].map((name) => join(folder, name)).find(existsSync);
  return index ? [index] : [];
}

/**
 * The modules of agent extensions behind a path that the user has picked: the file itself, those of
 * a package, or those of a folder with files and packages.
 */
export async function discoverManualPath(path: string): Promise<string[]> {
  const entry = await stat(path).catch(() => undefined);
  if (!entry?.isDirectory()) return entry && isExtensionFile(basename(path)) ? [path] : [];
  const own = await resolveExtensionEntries(path);
  if (own.length > 0) return own;
  const found: string[] = [];
  for (const name of (await readdir(path)).sort((one, other) => one.localeCompare(other))) {
    if (name === 'node_modules' || name.startsWith('.')) continue;
    const inner = join(path, name);
    const isFolder = (await stat(inner).catch(() => undefined))?.isDirectory();
    if (isFolder) found.push(...(await resolveExtensionEntries(inner)));
    else if (isFolder === false && isExtensionFile(name)) found.push(inner);
  }
  return found;
}
