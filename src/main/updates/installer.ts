import type { UpdatePreference } from '#shared/ipc';
import type { UpdateCache } from './cache.ts';

/**
 * Fetches and installs releases inside the application, where a build has that. All others tell
 * the user of a release and open its download page.
 */
export interface UpdateInstaller {
  /** In force until the user chooses. "manual" for a copy that installing would put aside. */
  readonly defaultPreference: UpdatePreference;
  readonly cache: UpdateCache;
  /** Fetches the newest release. `onProgress` is told the percentage. */
  download(onProgress: (percent: number) => void): Promise<void>;
  /**
   * Starts the installer and asks the application to quit, which must not take longer than a few
   * seconds. The new version starts by itself.
   */
  quitAndInstall(): void;
}
