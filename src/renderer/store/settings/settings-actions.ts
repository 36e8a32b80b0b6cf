import type { AppSettings } from '#shared/settings';

export interface SettingsActions {
  /**
   * Changes some of the settings, one change after another. Where a new value depends on the old
   * one, give a function: it is asked with the settings as they are stored then. Fails only when
   * the settings could not be written.
   */
  saveSettings(
    change: Partial<AppSettings> | ((stored: AppSettings) => Partial<AppSettings>),
  ): Promise<void>;
}
