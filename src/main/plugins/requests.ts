import type { Contributions } from '#main/contributions';
import type { Backends, IpcRegistrar, MainEvents } from '#main/core';
import type { UrlSchemes } from '#platform';
import type { PluginRecord } from '#shared/ipc';
import { notFound } from './api/refusal.ts';
import type { PluginSettings } from './api/settings/settings.ts';
import type { PluginRuntime } from './process/runtime.ts';
import { THEME_ASSET_SCHEME, type ThemeAssets } from './surfaces/theme-assets.ts';

export interface PluginIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  backends: Backends;
  events: Pick<MainEvents, 'plugins'>;
  schemes: Pick<UrlSchemes, 'handle'>;
  plugins: Pick<PluginRuntime, 'find'>;
  contributions: Pick<Contributions, 'list'>;
  settings: Pick<PluginSettings, 'view' | 'change'>;
  assets: Pick<ThemeAssets, 'respond'>;
}

/** Registers the requests about plugins, their settings and their themes. */
export function registerPluginIpc(options: PluginIpcOptions): void {
  const { registrar, backends, events, plugins, contributions, settings } = options;
  options.schemes.handle(THEME_ASSET_SCHEME, options.assets.respond);

  function requireRun(pluginId: string) {
    const run = plugins.find(pluginId);
    if (!run) throw notFound(`plugin not loaded: ${pluginId}`);
    return run;
  }

  registrar.handle('pluginList', async () => {
    const answer = await backends.host().call('plugins.list');
    const withValues = answer.plugins.map(async (row): Promise<PluginRecord> => {
      const run = row.settings?.length ? plugins.find(row.id) : undefined;
      return run ? { ...row, settings: await settings.view(run) } : row;
    });
    return { ...answer, plugins: await Promise.all(withValues) };
  });

  registrar.handle('pluginSettingsGet', async (pluginId) => ({
    settings: await settings.view(requireRun(pluginId)),
  }));
  registrar.handle('pluginSettingsSet', async ({ id, settings: changes }) => {
    const view = await settings.change(requireRun(id), changes);
    events.plugins.emit({ reason: 'settings', pluginId: id });
    return { settings: view };
  });

  registrar.handle('pluginThemes', () =>
    [...contributions.list('themes')].sort((one, other) => one.id.localeCompare(other.id)),
  );
}
