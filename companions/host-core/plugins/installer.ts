import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { CodedError, messageOf } from '#shared/errors';
import { onceReleased } from '#shared/files';
import type { PluginSource } from '#shared/host';
import { type PluginManifest, resolveFsAccess, widerPermissions } from '#shared/plugins';
import { readManifest, requireInstallable } from './manifest.ts';
import type { PackageFile } from './package/archive.ts';
import { invalidPackage } from './package/invalid.ts';
import { writeFiles } from './package/write.ts';
import type { PluginEntry, PluginRegistry } from './registry.ts';

export interface InstallOptions {
  source: Extract<PluginSource, 'market' | 'local'>;
  /** The id and version that the market has promised. */
  expected?: { id: string; version: string };
  /** As before when absent, and on for a new plugin. */
  enable?: boolean;
  autoUpdate?: boolean;
  /** The permissions that the user has accepted; "declared" for all that the manifest asks for. */
  granted: readonly string[] | 'declared';
  /** Fails with "PLUGIN_PERMISSION_DENIED" when the new version wants more than the old one. */
  keepsRights?: boolean;
}

export interface Installed {
  entry: PluginEntry;
  previousVersion?: string;
}

/**
 * Puts plugins into folders of their own. A new version lies beside the old one, and counts from
 * the moment in which the registry names its folder: whatever is cut short before changes nothing.
 */
export interface Installer {
  install(files: AsyncIterable<PackageFile>, options: InstallOptions): Promise<Installed>;
  /** Takes the folder of a removed plugin away, if it is one of these. */
  discard(entry: PluginEntry): Promise<void>;
}

/** The accepted ones among those that the manifest asks for, by their present names. */
export function grantedOf(
  manifest: PluginManifest,
  accepted: readonly string[] | 'declared',
): string[] {
  const declared = resolveFsAccess(manifest).permissions;
  if (accepted === 'declared') return declared;
  const names = resolveFsAccess({ permissions: accepted }).permissions;
  return declared.filter((name) => names.includes(name));
}

export function requireNotBundled(entry: PluginEntry | undefined): void {
  if (entry?.source !== 'bundled') return;
  throw new CodedError('CONFLICT', `${entry.id} comes with the application`);
}

export function createInstaller(folder: string, registry: PluginRegistry): Installer {
  /** Old versions stay until the next start: their programs may still run. */
  const swept = sweep().catch((error) => {
    console.error(`warning: old plugin folders stay: ${messageOf(error)}`);
  });

  async function sweep(): Promise<void> {
    const inUse = new Set(registry.list().map(({ path }) => basename(path)));
    const names = await readdir(folder).catch(() => []);
    for (const name of names.filter((name) => !inUse.has(name))) await removeFolder(name);
  }

  /** A folder that can't be removed now goes at the next start. */
  async function removeFolder(name: string): Promise<void> {
    await rm(join(folder, name), { recursive: true, force: true }).catch((error) => {
      console.error(`warning: an old plugin folder stays: ${messageOf(error)}`);
    });
  }

  async function register(fresh: string, options: InstallOptions): Promise<Installed> {
    const { source, expected, enable, autoUpdate, granted, keepsRights } = options;
    const manifest = await readManifest(fresh);
    const { id, version } = manifest;
    if (expected && (id !== expected.id || version !== expected.version)) {
      throw invalidPackage(`the package holds ${id} ${version}, which nobody has asked for`);
    }
    await requireInstallable(fresh, manifest);

    const known = registry.find(id);
    requireNotBundled(known);
    const previous = known && (await readManifest(known.path).catch(() => undefined));
    const wider = keepsRights && previous ? widerPermissions(previous, manifest) : [];
    if (wider.length > 0) {
      throw new CodedError('PLUGIN_PERMISSION_DENIED', `${id} ${version} asks for more`, {
        permissions: wider,
      });
    }
    const path = join(folder, `${id}-${randomUUID().slice(0, 8)}`);
    await onceReleased(() => rename(fresh, path));
    const entry: PluginEntry = {
      id,
      source,
      path,
      enabled: enable ?? known?.enabled ?? true,
      autoUpdate: autoUpdate ?? known?.autoUpdate ?? false,
      granted: grantedOf(manifest, granted),
      providers: manifest.contributes?.providers,
      ...(known?.scope && { scope: known.scope }),
    };
    registry.put(entry);
    return { entry, ...(previous && { previousVersion: previous.version }) };
  }

  return {
    async install(files, options) {
      await swept;
      await mkdir(folder, { recursive: true });
      const fresh = join(folder, `new-${randomUUID()}`);
      try {
        await writeFiles(files, fresh);
        return await register(fresh, options);
      } finally {
        await removeFolder(basename(fresh));
      }
    },
    async discard({ path }) {
      const name = basename(path);
      if (join(folder, name) === path) await removeFolder(name);
    },
  };
}
