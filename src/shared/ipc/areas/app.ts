import type { Onboarding } from '#shared/host';

export interface AppRequests {
  appGetVersion(): AppVersionInfo;
  appHealth(): { ok: boolean };
  appGetOnboarding(): Onboarding;
  appDismissOnboarding(): { ok: boolean };
  /**
   * Puts what can be read of a damaged store into a new one, sets the damaged file aside, and starts
   * the back ends. Fails with "CONFLICT" when the store is in order.
   */
  appRenewStore(): { ok: boolean };
  /**
   * Starts at once what of the back ends could not be started so far. Answers when that is up, or
   * has failed again; `hostStatus` tells which.
   */
  appRetryStart(): { ok: boolean };
  /** Opens the form for a problem in the browser, with what is known of this machine filled in. */
  appOpenFeedback(): { ok: boolean };
  /** Answered before the application ends, or asks whether it may. */
  appQuit(): { ok: boolean };
  /** The families that are installed, in alphabetical order. */
  systemFontsList(): string[];

  pluginLauncherToggle(): { visible: boolean };
  /** From the launcher's own page. */
  pluginLauncherDismiss(): { visible: boolean };

  /** With a project that is known here, its file too. Fails for one that can't be read. */
  agentInstructionsGet(request?: { projectPath?: string }): {
    global: InstructionFile;
    project?: InstructionFile;
  };
  /** With `known`, what was read before, it fails with CONFLICT where something else stands by now. */
  agentInstructionsSave(request: {
    scope: InstructionFile['scope'];
    projectPath?: string;
    content: string;
    known?: string;
  }): { file: InstructionFile };

  /** Shows the log in the system's file manager. */
  logOpenFolder(): { ok: boolean; path: string };
  /** Only in developer mode. Without `open`, the other way round than now. */
  devtoolsToggle(request?: { open?: boolean }): { open: boolean };
}

export interface AppPushes {
  hostStatus: HostStatus;
  /** Not ok while the last messages are kept in memory alone: they would be lost with a quit. */
  storageStatus: { ok: boolean };
  toast: { message: string };
}

/** The user's standing instructions to the agent: for all projects, or for one. */
export interface InstructionFile {
  scope: 'global' | 'project';
  path: string;
  /** Empty while there is no file. */
  content: string;
  exists: boolean;
}

/** Whether the two back ends are up. */
export interface HostStatus {
  ok: boolean;
  /** Absent in the status of a good start. */
  component?: 'host' | 'sidecar';
  restarting?: true;
  restarted?: true;
  fatal?: true;
  message?: string;
  schema?: { found: number; supported: number };
  /** With the message "STORE_DAMAGED", for which `appRenewStore` is the way out. */
  damage?: { file: string; reason: string };
  archMismatch?: { platform: string; processArch: string; machineArch: string };
}

/** Without the members of host-core while there is none. */
export interface AppVersionInfo {
  name: string;
  version: string;
  protocolVersion: number;
  hostProtocolVersion?: number;
  hostVersion?: string;
  platform: string;
  arch: string;
}
