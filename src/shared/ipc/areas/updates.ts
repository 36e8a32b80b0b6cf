export interface UpdateRequests {
  updatesGetState(): UpdateState;
  /** Looks for a new version now. Fails when that fails, or where there are no updates. */
  updatesCheck(): UpdateState;
  /** Only in mode "in-app", as is installing. */
  updatesDownload(): UpdateState;
  /** The application quits and comes back as the new version. */
  updatesInstall(): { ok: boolean };
  /** Opens the page from which this machine's version is downloaded. */
  updatesOpenReleases(): { ok: boolean };
}

export interface UpdatePushes {
  updatesState: UpdateState;
}

/** "manual": the application tells of new versions, and the user fetches them. */
export type UpdateMode = 'disabled' | 'manual' | 'in-app';
export type UpdatePreference = 'automatic' | 'manual';

export interface UpdateState {
  mode: UpdateMode;
  /** True for a start from the sources, for which there are no updates. */
  isDevelopmentBuild: boolean;
  preference: UpdatePreference;
  /** In force until the user chooses. */
  defaultPreference: UpdatePreference;
  /** Whether the user may choose "automatic". */
  automaticSupported: boolean;
  /** The user is to be told of `availableVersion`: once for each version. */
  manualReminder: boolean;
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'up-to-date' | 'error';
  currentVersion: string;
  releasesUrl: string;
  availableVersion?: string;
  releaseNotes?: string;
  /** Whole, from 0 to 100. */
  progressPercent?: number;
  error?: string;
  /** Whether the user asked for the last check. */
  manual: boolean;
}
