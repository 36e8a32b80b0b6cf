/*
 * Serves the tasks for installed plugins: listing, installing from a path, loading a folder under
 * development, reviewing, changing settings and removing. Tasks that use the registry wait for
 * `ready` first, so that they see the complete list. Changes are written to the registry as whole
 * entries, and most answers carry a row made by `rowOf`, which joins the entry with the current
 * locale and the known updates. Copying and discarding a plugin's files is left to the installer.
 */
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import * as z from 'zod';
import { readRegularFile } from '#node/files';
import type { InstalledPluginRecord, PluginMethods } from '#shared/host';
import { netDomainsOf, resolveFsAccess, widerPermissions } from '#shared/plugins';
import { resolveScope } from '#shared/projects';
import { accept, type TaskHandlers } from '../server/handlers.ts';
import { filledText, id } from '../server/params.ts';
import { describePlugin, type UpdateOf } from './describe.ts';
import { grantedOf, type Installer, requireNotBundled } from './installer.ts';
import { manifestAmong, readManifest } from './manifest.ts';
import { filesOfArchive, type PackageFile } from './package/archive.ts';
import { filesOfFolder } from './package/folder.ts';
import { invalidPackage } from './package/invalid.ts';
import { MAX_PLUGIN_BYTES } from './package/write.ts';
import type { PluginEntry, PluginRegistry } from './registry.ts';

export type PluginTasks = TaskHandlers<Exclude<keyof PluginMethods, 'plugins.resolveExecution'>>;

export interface PluginTasksOptions {
  registry: PluginRegistry;
  installer: Installer;
  /** Settles when the list is complete. */
  ready: Promise<void>;
  /** The known updates. */
  updates(): Promise<UpdateOf>;
}

export interface Plugins {
  tasks: PluginTasks;
  rowOf(entry: PluginEntry): Promise<InstalledPluginRecord>;
}

/** The files of a package, or of a folder that holds a plugin. */
async function filesAt(path: string): Promise<AsyncIterable<PackageFile>> {
  // The path alone decides how it is read, and a missing one fails here. Both kinds give the same
  // sequence of files, so callers needn't tell them apart.
  if ((await stat(path)).isDirectory()) return filesOfFolder(path);
  // The limit is 50 + 2 = 52 MiB for the package itself; the unpacked files are counted separately
  // while they are written.
  const { bytes, isWhole } = await readRegularFile(path, MAX_PACKAGE_BYTES);
  if (!isWhole) throw invalidPackage('a plugin package may have 50 MB at most');
  return filesOfArchive(bytes);
}

/** Names and lists of files come on top of the files themselves. */
export const MAX_PACKAGE_BYTES = MAX_PLUGIN_BYTES + 2 * 1024 * 1024;

const named = z.object({ id });
const permissions = z.array(z.string()).optional();
/**
 * A missing list becomes 'declared', while an empty one stays empty; the two must not be mixed up,
 * as the empty one names no permission at all.
 */
const acceptedPermissions = permissions.transform((names) => names ?? ('declared' as const));
const installation = z.object({
  path: filledText,
  enable: z.boolean().optional(),
  grantedPermissions: acceptedPermissions,
});

/** The list of installed plugins, and what the user does with it. */
export function createPlugins({
  registry,
  installer,
  ready,
  updates,
}: PluginTasksOptions): Plugins {
  // Shared by all rows and kept in memory only: it is "en" after each start until
  // 'plugins.setLocale' is called, and rows made earlier keep their language.
  let locale = 'en';
  const rowOf = async (entry: PluginEntry) => describePlugin(entry, locale, await updates());

  // Lays the given fields over the stored entry and puts the whole back. The entry is read after
  // the wait and written without another, so no change in between gets lost.
  const change = async (pluginId: string, fields: Partial<PluginEntry>) => {
    await ready;
    const entry = { ...registry.get(pluginId), ...fields };
    registry.put(entry);
    return { plugin: await rowOf(entry) };
  };

  // Both installation tasks lead here, so either takes a folder as well as a package.
  async function install({ path, enable, grantedPermissions }: z.output<typeof installation>) {
    await ready;
    const files = await filesAt(resolve(path));
    const options = { source: 'local', enable, granted: grantedPermissions } as const;
    const { entry, previousVersion } = await installer.install(files, options);
    return { result: { plugin: await rowOf(entry), ...(previousVersion && { previousVersion }) } };
  }

  return {
    rowOf,
    tasks: {
      async 'plugins.list'() {
        await ready;
        // Asked once for the whole list, where `rowOf` would ask again for each row.
        const updateOf = await updates();
        const rows = registry.list().map((entry) => describePlugin(entry, locale, updateOf));
        return { plugins: await Promise.all(rows) };
      },
      'plugins.setLocale': accept(z.object({ locale: filledText }), (params) => {
        // Assigns to the variable outside; a declaration here would leave the rows in the old
        // language.
        ({ locale } = params);
        return { ok: true };
      }),

      'plugins.loadDev': accept(
        z.object({ path: filledText, grantedPermissions: permissions }),
        async ({ path: given, grantedPermissions }) => {
          await ready;
          const path = resolve(given);
          const manifest = await readManifest(path);
          const known = registry.find(manifest.id);
          // Refused before the entry is built, so a bundled plugin can't be replaced by a folder
          // with the same id.
          requireNotBundled(known);
          // Only the same folder loaded again counts as known. A plugin from another source or
          // path is treated as new, though its scope is carried over below.
          const before = known?.source === 'dev' && known.path === path ? known : undefined;
          const { fs, net = {}, permissions: asked } = manifest;
          // A list of permissions, or a first load, counts as the user's review and accepts what
          // the manifest asks for now. A plain reload keeps what was accepted before, so that an
          // edited manifest doesn't widen it unnoticed.
          const isReviewed = grantedPermissions !== undefined || !before;
          const entry: PluginEntry = {
            id: manifest.id,
            source: 'dev',
            path,
            enabled: true,
            autoUpdate: false,
            granted: grantedOf(manifest, grantedPermissions ?? before?.granted ?? 'declared'),
            accepted: isReviewed ? { fs, net, permissions: asked } : before.accepted,
            providers: manifest.contributes?.providers,
            ...(known?.scope && { scope: known.scope }),
          };
          // The entry points at the given folder itself; the installer isn't involved and nothing
          // is copied.
          registry.put(entry);
          return { plugin: await rowOf(entry) };
        },
      ),

      'plugins.review': accept(z.object({ path: filledText }), async ({ path }) => {
        await ready;
        // Reads the package to describe it and leaves the registry as it is.
        const manifest = await manifestAmong(await filesAt(resolve(path)));
        const { id: pluginId, name, version } = manifest;
        const known = registry.find(pluginId);
        // An installed manifest that can't be read is treated like none: the review then has no
        // added permissions and no installed version.
        const installed = known && (await readManifest(known.path).catch(() => undefined));
        return {
          review: {
            id: pluginId,
            name,
            version,
            permissions: grantedOf(manifest, 'declared'),
            fs: resolveFsAccess(manifest).policy,
            hosts: netDomainsOf(manifest),
            addedPermissions: installed ? widerPermissions(installed, manifest) : [],
            ...(installed && { installedVersion: installed.version }),
          },
        };
      }),
      'plugins.installFromPath': accept(installation, install),
      'plugins.installFromPackage': accept(installation, install),

      'plugins.enable': accept(named, (params) => change(params.id, { enabled: true })),
      'plugins.disable': accept(named, (params) => change(params.id, { enabled: false })),
      'plugins.setAutoUpdate': accept(named.extend({ enabled: z.boolean() }), (params) =>
        change(params.id, { autoUpdate: params.enabled }),
      ),
      'plugins.setScope': accept(named.extend({ scope: z.looseObject({}) }), (params) =>
        change(params.id, { scope: resolveScope(params.scope) }),
      ),
      'plugins.uninstall': accept(named, async (params) => {
        await ready;
        const entry = registry.find(params.id);
        // An unknown id is no error, so removing a plugin twice does no harm.
        if (!entry) return { removed: false };
        requireNotBundled(entry);
        // The entry goes before the files, so that a failure while discarding leaves no listed
        // plugin with half its files.
        registry.remove(entry.id);
        await installer.discard(entry);
        return { removed: true };
      }),
    },
  };
}
