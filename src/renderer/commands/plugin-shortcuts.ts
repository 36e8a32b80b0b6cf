import type { PluginRecord } from '#shared/ipc';
import { isActiveInProject } from '#shared/projects';
import { optionalText } from '#shared/values';

/** Keys that run a command of a plugin while the window is in front. */
export interface PluginShortcut {
  pluginId: string;
  pluginName: string;
  /** The plugin's setting that holds the keys. */
  key: string;
  title: string;
  command: string;
  binding: string | undefined;
  defaultBinding: string | undefined;
}

/** The shortcuts of the plugins that are active in a project, in their order. */
export const pluginShortcutsIn = (
  plugins: readonly PluginRecord[],
  projectPath: string | undefined,
): PluginShortcut[] =>
  plugins
    .filter((plugin) => isActiveInProject(plugin, projectPath))
    .flatMap(({ id: pluginId, name: pluginName = pluginId, settings = [] }) =>
      settings.flatMap((setting) => {
        if (setting.type !== 'shortcut') return [];
        const { key, title, command, value } = setting;
        const defaultBinding = optionalText(setting.default);
        const binding = optionalText(value) ?? defaultBinding;
        return { pluginId, pluginName, key, title, command, binding, defaultBinding };
      }),
    );
