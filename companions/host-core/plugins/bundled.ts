/*
 * Brings the registry's bundled entries in line with the plugin folders found in one directory.
 * Each folder with a readable manifest is put into the registry, and afterwards the bundled
 * entries that were not met are removed. Without a readable directory the list is empty, so every
 * bundled entry goes.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#shared/errors';
import { resolveFsAccess } from '#shared/plugins';
import { readManifest } from './manifest.ts';
import type { PluginRegistry } from './registry.ts';

/** Lists the plugins that come with this version of the application, and no others of that kind. */
export async function adoptBundledPlugins(
  registry: PluginRegistry,
  folder: string | undefined,
): Promise<void> {
  const names = folder ? await readdir(folder).catch(() => []) : [];
  const found = new Set<string>();
  for (const name of names) {
    const path = join(folder ?? '', name);
    try {
      const manifest = await readManifest(path);
      const known = registry.find(manifest.id);
      found.add(manifest.id);
      // The order decides: defaults first, then what an earlier bundled entry holds, such as the
      // user's choice to disable it, then the values that must follow the present manifest.
      registry.put({
        autoUpdate: false,
        enabled: manifest.enabledByDefault !== false,
        ...(known?.source === 'bundled' && known),
        id: manifest.id,
        source: 'bundled',
        path,
        granted: resolveFsAccess(manifest).permissions,
        providers: manifest.contributes?.providers,
      });
    } catch (error) {
      console.error(`warning: the plugin in ${path} is left out: ${messageOf(error)}`);
    }
  }
  for (const { id, source } of registry.list()) {
    if (source === 'bundled' && !found.has(id)) registry.remove(id);
  }
}
