/*
 * Serves the market's tasks: searching the catalogue, installing from it, cancelling, and finding
 * and applying updates. An installation goes through fixed phases, from resolving the version over
 * download and check to the installer, and tells each by notification. The `running` map is shared
 * by installing and cancelling: it admits one installation per plugin and holds the controller
 * that can still stop it. Updates use the same path as a first installation, one plugin after the
 * other, and those that ask for more permissions are set aside for the user.
 */
import * as z from 'zod';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type {
  InstalledPluginRecord,
  MarketMethods,
  MarketPluginSummary,
  MarketPluginVersion,
  PluginUpdate,
} from '#shared/host';
import { mentions } from '#shared/search';
import { record } from '#shared/values';
import { untilAborted } from '#shared/waiting';
import type { Core } from '../../core.ts';
import { accept, type TaskHandlers } from '../../server/handlers.ts';
import { id, optionalText } from '../../server/params.ts';
import type { Installed, Installer, InstallOptions } from '../installer.ts';
import { filesOfArchive } from '../package/archive.ts';
import type { PluginEntry, PluginRegistry } from '../registry.ts';
import { type CataloguePlugin, isInstallable, offeredVersion } from './catalogue.ts';
import type { Catalogue, Catalogues } from './catalogues.ts';
import { downloadPackage } from './download.ts';
import { cancelled, type Fetches } from './fetches.ts';
import { packageAddresses } from './sources.ts';

export interface MarketOptions extends Pick<Core, 'notify'> {
  registry: PluginRegistry;
  installer: Installer;
  catalogues: Catalogues;
  fetches: Fetches;
  /** The folder for downloads until they are installed. */
  folder: string;
  maxPackageBytes: number;
  rowOf(entry: PluginEntry): Promise<InstalledPluginRecord>;
}

const withdrawn = ({ version }: MarketPluginVersion) =>
  new CodedError('PLUGIN_MARKET_YANKED', `version ${version} was withdrawn`);

/** The version to install: the named one, or the one on offer. */
function versionOf(plugin: CataloguePlugin, version: string | undefined): MarketPluginVersion {
  const found = version
    ? plugin.versions.find((entry) => entry.version === version)
    : offeredVersion(plugin);
  if (!found) {
    throw new CodedError('PLUGIN_MARKET_NOT_FOUND', `${plugin.id} has no version ${version}`);
  }
  // Comes before the check for a package, so that a withdrawn version gets its own error whether
  // or not it has one.
  if (found.yanked) throw withdrawn(found);
  if (isInstallable(found)) return found;
  throw new CodedError(
    'PLUGIN_MARKET_NOT_PUBLISHED',
    `version ${found.version} has no package yet`,
  );
}

function pluginOf({ plugins }: Catalogue, pluginId: string): CataloguePlugin {
  const plugin = plugins.get(pluginId);
  if (plugin) return plugin;
  throw new CodedError('PLUGIN_MARKET_NOT_FOUND', `the market has no plugin ${pluginId}`);
}

/**
 * Describes the version on offer, not the installed one; the installed row adds nothing but its
 * update. Optional fields are left out when they have no value, yet a download count of 0 is kept,
 * since it is compared with undefined.
 */
function summaryOf(
  plugin: CataloguePlugin,
  installed: InstalledPluginRecord | undefined,
): MarketPluginSummary {
  const { id: pluginId, name, author, description, downloads, categories, verified } = plugin;
  const offered = offeredVersion(plugin);
  return {
    id: pluginId,
    name,
    author,
    description,
    categories,
    verified,
    latestVersion: offered.version,
    permissionSummary: offered.permissions,
    installable: isInstallable(offered),
    ...(downloads !== undefined && { downloads }),
    ...(offered.publishedAt && { updatedAt: offered.publishedAt }),
    ...(installed?.updateAvailable && { updateAvailable: installed.updateAvailable }),
  };
}

/**
 * Both conditions must hold. An empty category lets every plugin pass, and the names of the
 * categories are also part of the searched text.
 */
const isFound = (plugin: CataloguePlugin, query: string, category: string) =>
  (category === '' || plugin.categories.includes(category)) &&
  mentions(
    [plugin.name, plugin.id, plugin.author, plugin.description, ...plugin.categories],
    query,
  );

/**
 * Most downloads first, then by name. A missing count is taken as 0: with 20, none and 50 the
 * order is 50, 20, none, and two plugins without a count are ordered by name.
 */
const byDownloads = (left: CataloguePlugin, right: CataloguePlugin) =>
  (right.downloads ?? 0) - (left.downloads ?? 0) || left.name.localeCompare(right.name);

/** Plugins from the catalogue: found, installed and kept up to date. */
export function createMarket({
  notify,
  registry,
  installer,
  catalogues,
  fetches,
  folder,
  maxPackageBytes,
  rowOf,
}: MarketOptions): { tasks: TaskHandlers<keyof MarketMethods> } {
  /** The installations that go on, by plugin. One that can't be cancelled any more has no way to. */
  const running = new Map<string, AbortController | undefined>();

  // Runs one installation from the catalogue to the installer. It can be cancelled until the
  // package is downloaded and checked; after that it runs to its end.
  async function install(
    pluginId: string,
    version: string | undefined,
    options: Omit<InstallOptions, 'source' | 'expected'>,
  ): Promise<Installed> {
    // Asks for the key and not the value, because an installation past cancelling is still listed,
    // with undefined. Nothing is awaited between this check and the `set` below, so two calls for
    // one plugin can't both pass.
    if (running.has(pluginId)) {
      throw new CodedError('CONFLICT', `${pluginId} is being installed already`);
    }
    const job = new AbortController();
    running.set(pluginId, job);
    try {
      notify('plugin.installProgress', { pluginId, phase: 'resolve' });
      // `current` takes no signal, so the wait for it is tied to the signal here.
      const catalogue = await untilAborted(catalogues.current(), job.signal, cancelled);
      const wanted = versionOf(pluginOf(catalogue, pluginId), version);
      const bytes = await downloadPackage({
        fetches,
        folder,
        maxBytes: maxPackageBytes,
        version: wanted,
        addresses: packageAddresses(catalogue.address, wanted.url ?? ''),
        signal: job.signal,
        // The download knows nothing of the plugin's id, so it is added to each report.
        tell: (progress) => notify('plugin.installProgress', { pluginId, ...progress }),
      });
      // An abort after the last byte reaches no fetch any more, so it is caught here. The
      // controller is dropped right after, without an await between, and no abort can slip in.
      if (job.signal.aborted) throw cancelled();
      // Keeps the key but gives up the controller: a second installation still meets the conflict,
      // while 'market.cancelInstall' now answers false.
      running.set(pluginId, undefined);
      notify('plugin.installProgress', { pluginId, phase: 'install' });
      // The archive is unpacked as the installer asks for the files, since `filesOfArchive` is a
      // generator; a damaged package therefore fails in this phase.
      const installed = await installer.install(filesOfArchive(bytes), {
        ...options,
        source: 'market',
        expected: { id: pluginId, version: wanted.version },
      });
      notify('plugin.installProgress', { pluginId, phase: 'enable' });
      return installed;
    } finally {
      // Frees the plugin after success, failure and cancellation alike; otherwise each later
      // attempt would end in the conflict above.
      running.delete(pluginId);
    }
  }

  const resultOf = async ({ entry, previousVersion }: Installed) => ({
    plugin: await rowOf(entry),
    ...(previousVersion && { previousVersion }),
  });

  // Describes all installed plugins at once and keeps those whose row names an update.
  async function updates(): Promise<{ plugin: InstalledPluginRecord; update: PluginUpdate }[]> {
    const plugins = await Promise.all(registry.list().map(rowOf));
    return plugins.flatMap((plugin) =>
      plugin.updateAvailable ? [{ plugin, update: plugin.updateAvailable }] : [],
    );
  }

  const installedRow = async (pluginId: string) => {
    const entry = registry.find(pluginId);
    return entry && rowOf(entry);
  };

  return {
    tasks: {
      ...fetches.tasks,
      'market.refresh': accept(z.object({ force: z.boolean().default(true) }), async (params) => {
        // `force` is true unless the caller says otherwise, so a plain call reads the catalogue
        // anew even when it is fresh.
        const { plugins } = await catalogues.refresh(params.force);
        return { pluginCount: plugins.size };
      }),
      'market.search': accept(
        z.object({ query: z.string().trim().default(''), category: z.string().default('') }),
        async ({ query, category }) => {
          // The age of the catalogue doesn't matter here, so a search needs no network once a
          // catalogue has been read.
          const { plugins } = await catalogues.current();
          const found = [...plugins.values()]
            .filter((plugin) => isFound(plugin, query, category))
            .sort(byDownloads);
          return {
            plugins: await Promise.all(
              found.map(async (plugin) => summaryOf(plugin, await installedRow(plugin.id))),
            ),
          };
        },
      ),
      'market.getDetail': accept(z.object({ id }), async (params) => {
        const plugin = pluginOf(await catalogues.current(), params.id);
        const { versions, readmeMarkdown, homepage, repository, safetyNotes } = plugin;
        return {
          plugin: {
            ...summaryOf(plugin, await installedRow(plugin.id)),
            versions,
            readmeMarkdown,
            homepage,
            repository,
            safetyNotes,
            permissions: offeredVersion(plugin).permissions,
          },
        };
      }),

      'market.install': accept(
        z.object({
          id,
          version: optionalText,
          enable: z.boolean().optional(),
          autoUpdate: z.boolean().optional(),
          grantedPermissions: z.array(z.string()).optional(),
        }),
        async ({ id: pluginId, version, enable, autoUpdate, grantedPermissions }) => {
          // Without a list from the caller, an installed plugin keeps what it was granted, and a
          // new one starts with no grants. An empty list counts as given and replaces the earlier
          // grants.
          const granted = grantedPermissions ?? registry.find(pluginId)?.granted ?? [];
          const installed = await install(pluginId, version, { enable, autoUpdate, granted });
          return { result: await resultOf(installed) };
        },
      ),
      'market.cancelInstall': accept(z.object({ id }), (params) => {
        const job = running.get(params.id);
        job?.abort();
        // True means that the abort was sent. False means that nothing runs for this plugin, or
        // that the installer already has it.
        return { cancelled: job !== undefined };
      }),

      'market.checkUpdates': accept(
        z.object({ refreshRemote: z.boolean().default(true) }),
        async ({ refreshRemote }) => {
          // Must come before `updates`, so that the rows can be compared with the catalogue just
          // read. With false, one younger than an hour is good enough.
          await catalogues.refresh(refreshRemote);
          const found = await updates();
          return { updates: found.map(({ plugin, update }) => ({ id: plugin.id, ...update })) };
        },
      ),
      'market.applyUpdates': accept(
        z.object({ onlyAuto: z.boolean().default(true) }),
        async ({ onlyAuto }) => {
          await catalogues.refresh(false);
          const results: Awaited<ReturnType<typeof resultOf>>[] = [];
          const waiting: (PluginUpdate & { id: string })[] = [];
          const failed: { id: string; error: string }[] = [];
          // The list of updates is made once, before the first installation, and the plugins then
          // follow one at a time.
          for (const { plugin, update } of await updates()) {
            const { id: pluginId } = plugin;
            if (onlyAuto && !plugin.autoUpdate) continue;
            // More permissions need the user's consent, so such an update is reported and not even
            // downloaded.
            if (update.permissionDiff) {
              waiting.push({ id: pluginId, ...update });
              continue;
            }
            const { granted } = registry.get(pluginId);
            try {
              // The update gets no more than the plugin already has; when the package turns out to
              // want more, the denial is handled below.
              const options = { granted, keepsRights: true };
              results.push(await resultOf(await install(pluginId, update.version, options)));
            } catch (error) {
              const wider = record(error instanceof CodedError ? error.data : undefined);
              if (stableCode(error) === 'PLUGIN_PERMISSION_DENIED') {
                const permissionDiff = z.array(z.string()).parse(wider?.permissions);
                const heldBack = { version: update.version, permissionDiff };
                // Remembers what was asked for, since the catalogue didn't show it. `updateFor`
                // adds these permissions to the same version's `permissionDiff`, so that a later
                // run can set the update aside without a download. The entry is read anew because
                // the installation was awaited in between.
                registry.put({ ...registry.get(pluginId), heldBack });
                waiting.push({ id: pluginId, ...heldBack });
              } else {
                // One plugin's failure is noted and the loop goes on with the next.
                failed.push({ id: pluginId, error: messageOf(error) });
              }
            }
          }
          return { results, waiting, failed };
        },
      ),
    },
  };
}
