/*
 * Answers the request to import an extension, from the file picker to the loaded plugin. The
 * picked path is copied into a plugin folder, its dependencies are installed there, and the plugin
 * is loaded before earlier imports of the same source are switched off. The answer carries the
 * plugin's id and how the installation went, or says that the user cancelled.
 */
import { join } from 'node:path';
import type { Backends, IpcRegistrar } from '#main/core';
import type { Dialogs } from '#platform';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';
import type { InstalledPlugins } from '../installed/installed.ts';
import { createPluginPicker, type PluginPickerOptions } from '../installed/picker.ts';
import { type DependencyOptions, installExtensionDependencies } from './dependencies.ts';
import { generateImportedExtensionPlugin, type ImportedExtensionPlugin } from './generate.ts';
import { createNpmChoice } from './npm-choice.ts';

export interface ExtensionImportOptions extends PluginPickerOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  backends: Pick<Backends, 'host'>;
  dialogs: Pick<Dialogs, 'open' | 'messageBox'>;
  installed: Pick<InstalledPlugins, 'list' | 'loadDev' | 'settle'>;
  dataDir: string;
  network: DependencyOptions['network'];
}

/** Registers the request that makes a plugin of an agent extension which the user picks. */
export function registerExtensionImportIpc(options: ExtensionImportOptions): void {
  const { registrar, backends, installed, dataDir, network, state } = options;
  const pick = createPluginPicker(options);
  const getNpm = createNpmChoice({
    ...options,
    // Reads the locale at each call, since it may change after the registration.
    texts: () => textsIn(resolveLocale(state.updaterLocale)),
  });

  /**
   * Switches off an earlier import from the same place, which would answer to the same commands. It
   * is not removed: the user may have worked on it.
   */
  async function switchOffEarlier({ id, description }: ImportedExtensionPlugin): Promise<void> {
    for (const row of await installed.list()) {
      // The description contains the source's real path, so an equal one means the same source,
      // even if it was picked through a link. The new plugin has that description too and is left
      // out by its id.
      if (!row.enabled || row.id === id || row.description !== description) continue;
      await backends.host().call('plugins.disable', { id: row.id });
      await installed.settle('disable', row.id);
    }
  }

  registrar.handle('pluginImportExtension', async () => {
    const filters = [{ name: 'wexa extension', extensions: ['ts', 'js', 'mjs', 'mts'] }];
    const path = await pick('plugins.importExtension', { choose: 'file-or-folder', filters });
    if (!path) return { canceled: true } as const;
    const plugin = await generateImportedExtensionPlugin(
      path,
      join(dataDir, 'plugins', 'imported'),
    );
    // Comes before loading, so that the packages are in place when the extension's modules import
    // them. An installation that ends as "failed" does not stop the import; its state goes into
    // the answer.
    const dependencies = await installExtensionDependencies(plugin.path, { getNpm, network });
    await installed.loadDev(plugin.path, 'importExtension');
    // Comes last: if loading throws, the earlier import is still switched on.
    await switchOffEarlier(plugin);
    return { canceled: false, id: plugin.id, dependencies } as const;
  });
}
