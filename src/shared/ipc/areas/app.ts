import type { Workspace } from '#shared/host';
import type { AppSettings } from '#shared/settings';

export interface AppRequests {
  appGetVersion(): {
    name: string;
    version: string;
    protocolVersion: number;
    hostProtocolVersion?: number;
    hostVersion?: string;
    platform: string;
    arch: string;
  };
  appHealth(): { ok: boolean };
  appQuit(): void;
  settingsGet(): AppSettings;
  settingsSet(settings: Partial<AppSettings>): AppSettings;
  projectGet(): { workspace: Workspace | null };
  projectSet(path: string): { workspace: Workspace | null };
  projectPickFolders(): { canceled: boolean; folders: string[] };
}

export interface AppPushes {
  hostStatus: HostStatus;
  toast: { message: string };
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
  archMismatch?: { platform: string; processArch: string; machineArch: string };
}
