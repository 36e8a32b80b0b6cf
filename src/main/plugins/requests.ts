/*
 * Connects the requests of the user interface to the plugin runtime, the settings, the
 * contributions and the themes. Most handlers pass a request on and wrap the answer; the plugin
 * list instead merges the installed rows with what is known about each plugin at that moment.
 * Requests for the settings of one plugin need a loaded run and fail without it, while the list
 * does without.
 */
import type { Contributions } from '#main/contributions';
import type { UrlSchemes } from '#platform';
import type { PluginRecord } from '#shared/ipc';
import { notFound } from './api/api-error.ts';
import type { PluginSettings } from './api/settings/settings.ts';
import type { PluginThemes } from './api/themes.ts';
import type { AgentExtensionBridge } from './extensions/bridge.ts';
import {
  type InstalledPluginIpcOptions,
  registerInstalledPluginIpc,
} from './installed/requests.ts';
import type { PluginRuntime } from './process/runtime.ts';
import { createScenicThemes } from './surfaces/scenic-themes.ts';
import { THEME_ASSET_SCHEME, type ThemeAssets } from './surfaces/theme-assets.ts';

export interface PluginIpcOptions extends InstalledPluginIpcOptions {
  schemes: Pick<UrlSchemes, 'handle'>;
  plugins: InstalledPluginIpcOptions['plugins'] &
    Pick<PluginRuntime, 'getLoaded' | 'listLoaded' | 'getServiceStates'>;
  contributions: Pick<Contributions, 'find' | 'list'>;
  agentExtensions: Pick<AgentExtensionBridge, 'statusForPlugin'>;
  settings: Pick<
    PluginSettings,
    'getPluginSettings' | 'setPluginSettings' | 'readThemeVariableValues'
  >;
  themes: Pick<PluginThemes, 'setVariables'>;
  assets: Pick<ThemeAssets, 'respond'>;
}

/** Registers the requests about plugins, their settings and their themes. */
export function registerPluginIpc(options: PluginIpcOptions): void {
  const { registrar, events, plugins, installed, contributions, settings } = options;
  // Read at each call, so a later change of the locale is seen.
  const getLocale = () => options.state.updaterLocale;
  const scenicThemes = createScenicThemes({ ...options, getLocale });
  registerInstalledPluginIpc(options);
  options.schemes.handle(THEME_ASSET_SCHEME, options.assets.respond);

  function requireRun(pluginId: string) {
    const run = plugins.getLoaded(pluginId);
    if (!run) throw notFound(`plugin not loaded: ${pluginId}`);
    return run;
  }

  registrar.handle('pluginList', async () => {
    const rows = await installed.list();
    const records = rows.map(async (row): Promise<PluginRecord> => {
      // Settings are only read for a row that has some and whose plugin is loaded; other rows keep
      // what they came with.
      const run = row.settings?.length ? plugins.getLoaded(row.id) : undefined;
      // Returning an empty array drops the extensions of other plugins, so only the ids of this
      // row remain.
      const extensionIds = contributions
        .list('agentExtensions')
        .flatMap(({ id, pluginId }) => (pluginId === row.id ? id : []));
      // A fault is looked up only for an enabled row that is not in error yet; a disabled one
      // keeps its status, and an existing error keeps its own message.
      const fault = row.enabled && row.status !== 'error' ? installed.faultOf(row.id) : undefined;
      // The order matters: each later spread overrides the fields of the row, and a false or
      // undefined one adds nothing.
      return {
        ...row,
        ...(fault && { status: 'error', errorMessage: fault }),
        ...(extensionIds.length > 0 && {
          agentExtension: options.agentExtensions.statusForPlugin(extensionIds),
        }),
        // Without the values, the user still sees the plugin.
        ...(run && { settings: await settings.getPluginSettings(run).catch(() => row.settings) }),
      };
    });
    // The rows are completed at the same time, yet the answer keeps the order of the installed
    // list.
    return { plugins: await Promise.all(records) };
  });

  registrar.handle('pluginSettingsGet', async (pluginId) => ({
    settings: await settings.getPluginSettings(requireRun(pluginId)),
  }));
  registrar.handle('pluginSettingsSet', async ({ id, settings: changes }) => {
    // The event follows only once the change has gone through; a rejected one reaches the caller
    // and emits nothing.
    const view = await settings.setPluginSettings(requireRun(id), changes);
    events.plugins.emit({ reason: 'settings', pluginId: id });
    return { settings: view };
  });

  registrar.handle('pluginServices', () => [...plugins.getServiceStates()]);
  registrar.handle('pluginScenicThemesDestinations', scenicThemes.destinations);
  registrar.handle('pluginScenicThemesSetBlur', async (change) => {
    await scenicThemes.setScenicThemeBlur(change);
    return { ok: true };
  });
  // Sorting works in place, so it is done on a copy.
  registrar.handle('pluginThemes', () =>
    [...contributions.list('themes')].sort((one, other) => one.id.localeCompare(other.id)),
  );
}
