import type { PermissionMode } from '#shared/chat';
import type { Json } from '#shared/values';
import type { ScheduledTask } from './methods.ts';

/**
 * The user's configuration, kept equal on several devices through an encrypted vault in a folder of
 * a WebDAV server.
 */

export type ConfigSyncCategory =
  | 'application'
  | 'providers'
  | 'credentials'
  | 'mcp'
  | 'skills'
  | 'subagents'
  | 'instructions'
  | 'projects'
  | 'plugins'
  | 'automation'
  | 'memory';

export type ConfigSyncStatus =
  | 'notConfigured'
  | 'locked'
  | 'upToDate'
  | 'localChangesPending'
  | 'syncing'
  | 'offline'
  | 'unsupportedServer'
  | 'conflict'
  | 'awaitingActivation'
  | 'paused'
  | 'error';

/** "appendOnly" is for servers that do not honour conditional writes. */
export type ConfigSyncRemoteMode = 'strict' | 'appendOnly';

/** Holds no password. The lists are there as soon as a vault is configured. */
export interface ConfigSyncState {
  configured: boolean;
  /** Until the vault's password is entered on this device. */
  locked: boolean;
  paused: boolean;
  status: ConfigSyncStatus;
  lastError?: string;
  lastSuccessAt?: string;
  endpoint?: string;
  username?: string;
  directory?: string;
  deviceLabel?: string;
  remoteMode?: ConfigSyncRemoteMode;
  categories?: Partial<Record<ConfigSyncCategory, boolean>>;
  includeSecrets?: boolean;
  includeMemory?: boolean;
  pendingApprovals?: ConfigSyncApproval[];
  preview?: ConfigSyncPreview;
  mappings?: ConfigSyncMapping[];
  /** All that is here and can't travel, or has arrived and can't be used. */
  leftOut?: ConfigSyncLeftOut[];
}

/**
 * Why something stays on its device: it is too long, or unfinished, or may not be read. Or why what
 * arrived does not take its place: it is "unusable" here.
 */
export type ConfigSyncHindrance = 'tooLong' | 'unreadable' | 'unusable';

/** Something that others neither get nor change. */
export interface ConfigSyncLeftOut {
  category: ConfigSyncCategory;
  label: string;
  why: ConfigSyncHindrance;
  /** What the system has said about it. */
  reason?: string;
}

/** Something from another device that takes effect only when the user approves it on this one. */
export interface ConfigSyncApproval {
  id: string;
  label: string;
  reason: 'newDevice' | 'securityChange' | 'dependency' | 'mapping' | 'conflict';
  /** Names what was shown to the user: goes back with the decision. */
  digest: string;
  /** The project for which a folder has to be chosen first. */
  mappingKey?: string;
  /** A preference that would change: pages have words for it. */
  setting?: { name: string; value: Json };
  /** When a scheduled task would run, and what it may do. */
  task?: Pick<ScheduledTask, 'cadence' | 'schedule'> & {
    permissionMode?: PermissionMode | null | undefined;
  };
  /** In a conflict: "reject" keeps what is here, "approve" takes what is there. */
  sides?: ConfigSyncSides;
}

/** The texts in which two devices differ; null on the side that has deleted the thing. */
export interface ConfigSyncSides {
  here: string | null;
  there: string | null;
}

/** The effects of the first synchronisation, in numbers. */
export interface ConfigSyncPreview {
  supported: number;
  excluded: number;
  secretBearing: number;
  mappingRequired: number;
  pendingActivation: number;
  conflicts: number;
}

/** The folders of a project on this device. They never leave it. */
export interface ConfigSyncMapping {
  logicalId: string;
  path?: string;
  paths?: string[];
}

export interface ConfigSyncRevision {
  revisionId: string;
  createdAt: string;
  entityCount: number;
  current: boolean;
}

export interface ConfigSyncProgress {
  phase: 'capture' | 'download' | 'merge' | 'upload' | 'apply' | 'cleanup';
  done?: number;
  total?: number;
  bytesDone?: number;
  bytesTotal?: number;
}

/** Changes of other devices that are in force on this one now. */
export interface ConfigSyncArrival {
  categories: ConfigSyncCategory[];
  /** The plugins that came, went, or were switched on or off. */
  pluginIds: string[];
}

/** The abilities that the test has found in the server. */
export interface ConfigSyncTestResult {
  conditionalWrites: boolean;
  appendOnly: boolean;
}

export interface ConfigSyncConnectionInput {
  endpoint: string;
  username: string;
  /** Absent: the one that is kept. */
  appPassword?: string;
  directory: string;
  deviceLabel: string;
  categories: Record<ConfigSyncCategory, boolean>;
  includeSecrets: boolean;
  includeMemory: boolean;
  automaticSync: boolean;
  remoteMode: ConfigSyncRemoteMode;
}

export interface ConfigSyncMethods {
  'configSync.getState': () => ConfigSyncState;
  /** An empty `backupPassword` leaves that of the vault. */
  'configSync.configure': (
    params: ConfigSyncConnectionInput & { backupPassword: string },
  ) => ConfigSyncState;
  /** Without a proxy, the address is reached directly. */
  'configSync.proxyFound': (params: { lookupId: string; proxy?: string }) => { ok: boolean };
  'configSync.test': (params: ConfigSyncConnectionInput) => ConfigSyncTestResult;
  'configSync.syncNow': () => ConfigSyncState;
  'configSync.pause': (params: { paused: boolean }) => ConfigSyncState;
  'configSync.unlock': (params: { backupPassword: string }) => ConfigSyncState;
  'configSync.approve': (params: { approvalId: string; digest: string }) => ConfigSyncState;
  'configSync.reject': (params: { approvalId: string; digest: string }) => ConfigSyncState;
  'configSync.mapProject': (params: ConfigSyncMapping) => ConfigSyncState;
  'configSync.listHistory': () => ConfigSyncRevision[];
  /** Makes a new revision of an old one, which reaches the other devices too. */
  'configSync.restore': (params: {
    revisionId: string;
    acknowledgePropagation: true;
  }) => ConfigSyncState;
  'configSync.changePassword': (params: {
    currentPassword: string;
    newPassword: string;
  }) => ConfigSyncState;
  'configSync.disconnect': () => ConfigSyncState;
}
