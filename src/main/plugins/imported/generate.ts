import { createHash } from 'node:crypto';
import { cp, lstat, mkdir, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { pathIsWithin } from '#node/files';
import type { PluginManifest } from '#shared/plugins';
import { NPM_LOCKFILE_NAMES } from './dependency-rules.ts';
import { discoverManualPath, readPackage } from './entries.ts';
import { assertImportedPackagePath, isSensitiveImportedPath, refuse } from './package-paths.ts';
import { discoverImportedPackageSkills } from './skills.ts';
import {
  IMPORTED_PLUGIN_ID_PREFIX,
  IMPORTED_PLUGIN_MAIN,
  IMPORTED_PLUGIN_WRAPPER_SOURCE,
} from './wrapper.ts';

/** A folder that was picked by mistake may hold a whole disk. */
const MAX_FILES = 5000;
const MAX_BYTES = 256 * 1024 * 1024;

/** The name of a file or folder, as a plugin's id can have it. */
function slugFor(path: string): string {
  const name = basename(path).replace(/\.[^.]*$/, '');
  const plain = name.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  return plain.replace(/^-|-$/g, '') || 'extension';
}

/** Each import has a folder of its own, also of the same package. */
async function makeFolder(root: string, slug: string): Promise<string> {
  for (let number = 2; ; number += 1) {
    const folder = join(root, number === 2 ? slug : `${slug}-${number}`);
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** Copies a package without its dependencies and keys. Fails for links: they could lead anywhere. */
async function copyPackage(source: string, target: string): Promise<void> {
  let files = 0;
  let bytes = 0;
  await cp(source, target, {
    recursive: true,
    async filter(path) {
      const way = relative(source, path);
      if (way.split(sep).includes('node_modules') || isSensitiveImportedPath(way)) return false;
      const entry = await lstat(path);
      if (entry.isSymbolicLink()) {
        throw refuse('imported packages cannot contain a symbolic link');
      }
      if (entry.isDirectory()) return true;
      files += 1;
      bytes += entry.size;
      if (files <= MAX_FILES && bytes <= MAX_BYTES) return entry.isFile();
      throw refuse('the selected folder holds too many files for a package');
    },
  });
}

const json = (value: object) => `${JSON.stringify(value, null, 2)}\n`;

/**
 * Copies the files that npm needs, without the other packages of a workspace, which stay behind.
 */
async function copyDependencyFiles(source: string, target: string): Promise<void> {
  const { workspaces: _, ...manifest } = (await readPackage(source)).manifest;
  if (Object.keys(manifest).length === 0) return;
  await writeFile(join(target, 'package.json'), json(manifest));
  for (const name of NPM_LOCKFILE_NAMES) {
    const text = await readFile(join(source, name)).catch(() => undefined);
    if (text) await writeFile(join(target, name), text);
  }
}

export interface ImportedExtensionPlugin {
  id: string;
  path: string;
  /** Names where it came from. */
  description: string;
}

/** The manifest of a plugin whose package lies in its folder "src". */
function importedManifest(
  facts: Pick<PluginManifest, 'id' | 'name' | 'description'>,
  agentExtensions: string[],
  skills: readonly string[],
): PluginManifest {
  const idOf = (skill: string) => createHash('sha256').update(skill).digest('hex').slice(0, 16);
  return {
    schemaVersion: 1,
    ...facts,
    version: '0.0.0',
    main: IMPORTED_PLUGIN_MAIN,
    permissions: [
      ...(agentExtensions.length > 0 ? ['agent.extension'] : []),
      ...(skills.length > 0 ? ['agent.prompt.inject'] : []),
    ],
    contributes: {
      ...(agentExtensions.length > 0 && { agentExtensions }),
      ...(skills.length > 0 && {
        skills: skills.map((skill) => ({ id: `skill-${idOf(skill)}`, path: `src/${skill}` })),
      }),
    },
  };
}

/**
 * Makes a plugin of the agent extensions and skills that the user has picked, in a folder of its own
 * below `root`. Fails when there are none, and leaves nothing behind then.
 */
export async function generateImportedExtensionPlugin(
  picked: string,
  root: string,
): Promise<ImportedExtensionPlugin> {
  const source = await realpath(picked);
  const isFolder = (await stat(source)).isDirectory();
  const folder = isFolder ? source : dirname(source);
  const { skills, skillsOnly } = isFolder
    ? await discoverImportedPackageSkills(source)
    : { skills: [], skillsOnly: false };
  const entries = skillsOnly ? [] : await discoverManualPath(source);
  if (entries.length === 0 && skills.length === 0) {
    throw refuse('no extension entry found at that path');
  }
  for (const entry of entries) {
    await assertImportedPackagePath(folder, entry);
    if (isSensitiveImportedPath(relative(folder, entry))) {
      throw refuse('imported packages cannot contain credential files');
    }
  }

  await mkdir(root, { recursive: true });
  if ((await lstat(root)).isSymbolicLink()) {
    throw refuse('import destination root cannot be a symbolic link');
  }
  if (isFolder && pathIsWithin(source, await realpath(root))) {
    throw refuse('import destination cannot be inside the selected package');
  }
  const path = await makeFolder(root, slugFor(source));
  try {
    const id = `${IMPORTED_PLUGIN_ID_PREFIX}${basename(path)}`;
    if (isFolder) await copyPackage(source, join(path, 'src'));
    else await cp(source, join(path, 'src', basename(source)));
    const agentExtensions = entries.map(
      (file) => `src/${relative(folder, file).split(sep).join('/')}`,
    );
    const description = `Imported wexa extension from ${source}`;
    const facts = { id, name: slugFor(source), description };
    const manifest = importedManifest(facts, agentExtensions, skills);
    await writeFile(join(path, 'manifest.json'), json(manifest));
    await writeFile(join(path, IMPORTED_PLUGIN_MAIN), IMPORTED_PLUGIN_WRAPPER_SOURCE);
    if (isFolder) await copyDependencyFiles(source, path);
    return { id, path, description };
  } catch (error) {
    await rm(path, { recursive: true, force: true });
    throw error;
  }
}
