import type { Contributions } from '#main/contributions';
import type {
  Appearance,
  ApplicationAppearanceState,
  MainEvents,
  MainWindowState,
} from '#main/core';
import type { Theme } from '#platform';
import { isThemeColorScheme } from '#shared/settings';
import { isOpen } from './window/window-access.ts';

export interface AppearanceOptions {
  state: ApplicationAppearanceState & Pick<MainWindowState, 'mainWindow'>;
  events: Pick<MainEvents, 'plugins' | 'appearance'>;
  theme: Theme;
  platform: NodeJS.Platform;
  contributions: Pick<Contributions, 'find'>;
}

const isPluginTheme = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith('plugin:');

/** Carries the user's theme to the system and to the windows, and announces it. */
export function createAppearance(options: AppearanceOptions) {
  const { state, events, theme } = options;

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
      palette: state.palette,
      locale: state.updaterLocale,
      pluginTheme: found ? { id: found.id, base: found.base, css: found.css } : null,
    };
  }

  /** Announces how the application looks, unless that is known already. */
  function broadcastAppearance(): void {
    const appearance = resolveAppearance();
    const signature = JSON.stringify(appearance);
    if (signature === state.broadcastAppearanceSignature) return;
    state.broadcastAppearanceSignature = signature;
    events.appearance.emit(appearance);
  }

  function applyAppThemePreference(preference: unknown): void {
    const isKnown = isThemeColorScheme(preference) || isPluginTheme(preference);
    state.appThemePreference = isKnown ? preference : 'system';
    applyNativeThemeSource(preference);
    // Read only now, for the system's own choice shows once the source is "system".
    const system = theme.isDark ? 'dark' : 'light';
    state.pluginPanelTheme = isThemeColorScheme(preference)
      ? preference
      : (pluginThemeOf(preference)?.base ?? system);
    broadcastAppearance();
  }

  // The theme in use may have come, gone or changed with its plugin.
  events.plugins.event(() => {
    if (isPluginTheme(state.appThemePreference)) applyAppThemePreference(state.appThemePreference);
  });

  return { resolveAppearance, broadcastAppearance, applyAppThemePreference };
}
