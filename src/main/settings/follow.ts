import type { DesktopShell } from '#main/shell';
import type { AppSettings } from '#shared/settings';

export interface SettingsFollowerOptions {
  desktopShell: Pick<
    DesktopShell,
    | 'applyApplicationMenuSettings'
    | 'applyDeveloperMode'
    | 'applyKeepAwakeWhileRunning'
    | 'applyPreventScreenSleep'
  >;
  applyNetworkProxyFromAppSettings(settings: AppSettings): Promise<void>;
  /** Tells the running sidecar of the proxy; there may be none. */
  reconfigureSidecar(): Promise<void>;
}

/**
 * Makes the running application do what the settings say. Takes all of them, at the start and after
 * each change. Fails when the network can't follow; everything else has followed then.
 */
export type FollowSettings = (settings: AppSettings) => Promise<void>;

export function createSettingsFollower(options: SettingsFollowerOptions): FollowSettings {
  const { desktopShell } = options;
  return async (settings) => {
    desktopShell.applyKeepAwakeWhileRunning(settings);
    desktopShell.applyPreventScreenSleep(settings);
    desktopShell.applyApplicationMenuSettings(settings);
    desktopShell.applyDeveloperMode(settings);
    try {
      await options.applyNetworkProxyFromAppSettings(settings);
    } finally {
      // The sidecar reads its requests in order, so nothing has to wait for this one.
      options.reconfigureSidecar().catch(() => {});
    }
  };
}
