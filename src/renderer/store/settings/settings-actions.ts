import type { AppSettings } from '#shared/settings';

export interface SettingsActions {
  /** Reads the settings after somebody else has changed them. What is being saved stays in force. */
  refreshSettings(): Promise<void>;
  /**
   * Changes some of the settings, one change after another. They are in force at once, and as before
   * when they could not be written: only then does it fail. Where a new value depends on the old
   * one, give a function: it is asked with the settings as they are stored then.
   */
  saveSettings(
    change: Partial<AppSettings> | ((stored: AppSettings) => Partial<AppSettings>),
  ): Promise<void>;
}
