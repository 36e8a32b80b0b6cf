import type { Contributions, PluginTheme } from '#main/contributions';
import type { AppearanceState, MainEvents, MainWindowState } from '#main/core';
import type { Theme } from '#platform';
import { isThemeColorScheme, type ThemeColorScheme } from '#shared/settings';
import { isOpen } from './window/window-access.ts';

/** What plugins learn of the application's looks. */
export interface Appearance {
  /** As the user chose it. */
  theme: string;
  /** "system" when the user's theme belongs to a plugin that is not loaded. */
  base: ThemeColorScheme | 'system';
  locale: string;
  pluginTheme: Pick<PluginTheme, 'id' | 'base' | 'css'> | null;
}

/** The plugin runtime, as far as looks concern it. */
export interface ThemedPlugins {
  /** To every plugin's process. */
  broadcastEvent(event: string, args: unknown[]): void;
}

export interface AppearanceOptions {
  state: AppearanceState & Pick<MainWindowState, 'mainWindow'>;
  events: Pick<MainEvents, 'plugins'>;
  theme: Theme;
  platform: NodeJS.Platform;
  contributions: Pick<Contributions, 'find'>;
  plugins: ThemedPlugins;
  /** To every panel and view of plugins. */
  broadcastPluginPanelEvent(event: string, payload: unknown): void;
}

const isPluginTheme = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith('plugin:');

/** Carries the user's theme to the system, to the windows and to plugins. */
export function createAppearance(options: AppearanceOptions) {
  const { state, theme, plugins } = options;

  const pluginThemeOf = (preference: unknown) =>
    isPluginTheme(preference) ? options.contributions.find('themes', preference) : undefined;

  function applyNativeThemeSource(preference: unknown): void {
    const source = isThemeColorScheme(preference)
      ? preference
      : (pluginThemeOf(preference)?.base ?? 'system');
    if (theme.source === source) return;
    theme.source = source;
    const window = state.mainWindow;
    if (options.platform === 'darwin' && isOpen(window)) window.setVibrancy('sidebar');
  }

  function resolveAppearance(): Appearance {
    const preference = state.appThemePreference;
    const found = pluginThemeOf(preference);
    return {
      theme: preference,
      base: found?.base ?? (isPluginTheme(preference) ? 'system' : state.pluginPanelTheme),
      locale: state.updaterLocale,
      pluginTheme: found ? { id: found.id, base: found.base, css: found.css } : null,
    };
  }

  /** Tells plugins, unless they know already. */
  function broadcastAppearance(): void {
    const appearance = resolveAppearance();
    const signature = JSON.stringify(appearance);
    if (signature === state.broadcastAppearanceSignature) return;
    state.broadcastAppearanceSignature = signature;
    options.broadcastPluginPanelEvent('appearance:changed', appearance);
    plugins.broadcastEvent('appearance:changed', [appearance]);
  }

  // The theme in use may have come or gone with its plugin.
  options.events.plugins.event(() => applyNativeThemeSource(state.appThemePreference));

  return {
    resolveAppearance,
    broadcastAppearance,

    applyAppThemePreference(preference: unknown): void {
      const isKnown = isThemeColorScheme(preference) || isPluginTheme(preference);
      state.appThemePreference = isKnown ? preference : 'system';
      applyNativeThemeSource(preference);
      // Read only now, for the system's own choice shows once the source is "system".
      const system = theme.isDark ? 'dark' : 'light';
      state.pluginPanelTheme = isThemeColorScheme(preference)
        ? preference
        : (pluginThemeOf(preference)?.base ?? system);
      broadcastAppearance();
    },
  };
}
