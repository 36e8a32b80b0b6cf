/*
 * Puts together the parts that handle installed plugins and the market, and merges their tasks
 * into one set of handlers. Both sides work on the same registry and installer, so what the market
 * installs is what the plugin tasks list.
 */
import { join } from 'node:path';
import { messageOf } from '#shared/errors';
import type { MarketMethods } from '#shared/host';
import type { AppSettings } from '#shared/settings';
import type { Core } from '../core.ts';
import type { PluginProviders } from '../providers/of-plugins.ts';
import type { TaskHandlers } from '../server/handlers.ts';
import { adoptBundledPlugins } from './bundled.ts';
import { createInstaller } from './installer.ts';
import { createCatalogues } from './market/catalogues.ts';
import { createFetches } from './market/fetches.ts';
import { createMarket } from './market/market.ts';
import { updateFor } from './market/updates.ts';
import { createPlugins, MAX_PACKAGE_BYTES, type PluginTasks } from './plugins.ts';
import { createPluginRegistry } from './registry.ts';

export { createPluginSessions } from './sessions.ts';
export { createPluginUsage } from './usage.ts';

/** The folder for the files of packages, with a folder for each plugin. Their data lies elsewhere. */
export const installedPlugins = (dataDir: string) => join(dataDir, 'plugins', 'installed');

/** The installed plugins and their market. */
export function createPluginTasks(
  core: Core,
  {
    settings,
    providers,
    bundledFolder,
  }: { settings: { read(): AppSettings }; providers: PluginProviders; bundledFolder?: string },
): PluginTasks & TaskHandlers<keyof MarketMethods> {
  const registry = createPluginRegistry(core, providers);
  // The registry has to exist before this: the installer reads it at once to learn which folders
  // are in use, and clears the others away.
  const installer = createInstaller(installedPlugins(core.dataDir), registry);
  const fetches = createFetches(core);
  const folder = join(core.dataDir, 'plugins', 'market');
  const catalogues = createCatalogues({ folder, fetches, settings });
  // The bundled plugins are adopted in the background. A failure there becomes a warning, so the
  // promise in ready does not reject and the other plugins stay usable.
  const plugins = createPlugins({
    registry,
    installer,
    ready: adoptBundledPlugins(registry, bundledFolder).catch((error) => {
      console.error(`warning: the application's own plugins are not listed: ${messageOf(error)}`);
    }),
    // Fetches the known catalogue once and returns a function that checks any number of plugins
    // against that same state.
    async updates() {
      const catalogue = await catalogues.known();
      return (entry, manifest) => updateFor(catalogue, entry, manifest);
    },
  });
  // Comes after the plugins because it borrows their rowOf.
  const market = createMarket({
    notify: core.notify,
    registry,
    installer,
    catalogues,
    fetches,
    folder,
    maxPackageBytes: MAX_PACKAGE_BYTES,
    rowOf: plugins.rowOf,
  });
  return { ...plugins.tasks, ...market.tasks };
}
