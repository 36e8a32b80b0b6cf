import type {
  ConfigSyncCategory,
  ConfigSyncMethods,
  ConfigSyncProgress,
  ConfigSyncState,
} from '#shared/host';
import type { AppSettings } from '#shared/settings';
import type { CommandShellCatalog } from '#shared/shells';

type Sync<Name extends string> = ConfigSyncMethods[`configSync.${Name}` & keyof ConfigSyncMethods];

export interface SettingsRequests {
  settingsGet(): AppSettings;
  /**
   * Changes only the members that are given, and answers all. The running application follows
   * before the answer.
   */
  settingsSet(settings: Partial<AppSettings>): AppSettings;
  /** Fails when no shell can run the agent's commands. */
  commandShellList(): CommandShellCatalog;

  /** Each answers the state that it leads to, which is also pushed; two only read. */
  configSyncGetState: Sync<'getState'>;
  configSyncConfigure: Sync<'configure'>;
  configSyncTest: Sync<'test'>;
  configSyncSyncNow: Sync<'syncNow'>;
  configSyncPause: Sync<'pause'>;
  configSyncUnlock: Sync<'unlock'>;
  configSyncApprove: Sync<'approve'>;
  configSyncReject: Sync<'reject'>;
  configSyncMapProject: Sync<'mapProject'>;
  configSyncListHistory: Sync<'listHistory'>;
  configSyncRestore: Sync<'restore'>;
  configSyncChangePassword: Sync<'changePassword'>;
  configSyncDisconnect: Sync<'disconnect'>;
}

export interface SettingsPushes {
  configSyncChanged: ConfigSyncState;
  configSyncProgress: ConfigSyncProgress;
  /** Changes of other devices are in force. Settings come with them; lists are to be read anew. */
  configSyncArrived: { categories: ConfigSyncCategory[] };
  /** A plugin has changed these settings, not the page. */
  settingsChanged: Pick<AppSettings, 'theme'>;
}
