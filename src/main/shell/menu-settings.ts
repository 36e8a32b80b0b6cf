/*
 * Takes the complete settings and brings each part of the desktop in line with them, recording the
 * results in the shared state as it goes. Language followers and menus are touched only when their
 * values differ from those last recorded; theme, dialog looks and shortcuts are applied at every
 * call. It can therefore be called after any change of settings.
 */
import {
  type ApplicationAppearanceState,
  type Backends,
  type MainEvents,
  syncPluginDisplayLocale,
} from '#main/core';
import type { DialogLook } from '#platform';
import { type KeybindingOverrides, migrateKeybindingOverrides } from '#shared/keys';
import {
  type AppSettings,
  DEFAULT_PALETTE_ID,
  isPaletteId,
  resolveFontScale,
} from '#shared/settings';

export interface MenuSettingsOptions {
  state: ApplicationAppearanceState;
  /** The system's own. */
  systemLocale: string;
  backends: Backends;
  events: Pick<MainEvents, 'plugins'>;
  refreshReleaseNotes(): void;
  applyAppThemePreference(preference: unknown): void;
  /** The looks of the questions and file pickers outside the window. */
  applyDialogLook(look: DialogLook): void;
  applyShortcuts(keybindings: KeybindingOverrides | undefined): void;
  installMenus(menus: {
    locale: string;
    keybindings: KeybindingOverrides | undefined;
    developerMode: boolean;
  }): void;
}

/** Lets language, theme, shortcuts and menus follow the settings. */
export function createMenuSettings(options: MenuSettingsOptions) {
  const { state } = options;

  async function tellPluginsTheLocale(locale: string): Promise<void> {
    // The event comes after the host has dealt with the locale, so listeners don't react ahead of
    // it.
    await syncPluginDisplayLocale(options.backends.getHost(), locale);
    options.events.plugins.emit({ reason: 'locale' });
  }

  /** Takes all settings, not only those that were changed. */
  return function applyApplicationMenuSettings(settings: AppSettings): void {
    const { language, theme, developerMode } = settings;
    // "auto", an empty language and a missing one all mean the system's: "auto" on a system set to
    // "de" gives "de".
    const locale = language && language !== 'auto' ? language : options.systemLocale;
    if (locale !== state.updaterLocale) {
      state.updaterLocale = locale;
      options.refreshReleaseNotes();
      // Not awaited, so a slow host doesn't hold up theme, shortcuts and menus.
      void tellPluginsTheLocale(locale);
    }
    const { palette, fontFamily } = settings;
    // A palette that isn't known is recorded as the default.
    state.palette = isPaletteId(palette) ? palette : DEFAULT_PALETTE_ID;
    options.applyAppThemePreference(theme);
    options.applyDialogLook({ palette, fontFamily, fontScale: resolveFontScale(settings) });
    const keybindings = migrateKeybindingOverrides(settings.keybindings);
    state.keybindings = keybindings;
    // Called even when nothing changed, because this is how a shortcut that the system refused
    // gets another try.
    options.applyShortcuts(keybindings);

    const menus = { locale, keybindings, developerMode: developerMode === true };
    // Compares by content, since these objects are new at each call. A different locale, binding
    // or developer mode changes the text and has the menus built again.
    const signature = JSON.stringify(menus);
    if (signature === state.appliedMenuSettings) return;
    state.appliedMenuSettings = signature;
    options.installMenus(menus);
  };
}
