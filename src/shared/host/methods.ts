import type { PermissionResolution, TokenUsage, ToolPermissionRequest } from '#shared/chat';
import type { ModelBinding, ProviderRow } from '#shared/models';
import type { AppSettings } from '#shared/settings';
import type { CommandShellCatalog } from '#shared/shells';
import type { CollaborationMethods } from './collaboration-methods.ts';
import type { ConfigSyncMethods } from './config-sync-methods.ts';
import type { ExtensionMethods } from './extension-methods.ts';
import type { MarketMethods } from './market-methods.ts';
import type { McpMethods } from './mcp-methods.ts';
import type { PluginMethods } from './plugin-methods.ts';
import type { PluginSessionMethods } from './plugin-session-methods.ts';
import type { NotificationRecord, PlanMethods, SessionMethods } from './session-methods.ts';
import type { ToolMethods } from './tools.ts';

interface AppMethods {
  /** The first call. Fails with "PROTOCOL_MISMATCH" for another version. */
  'app.handshake': (params: { protocolVersion: number }) => {
    ok: boolean;
    protocolVersion: number;
  };
  'app.health': () => { ok: boolean };
  'app.getVersion': () => { version: string; protocolVersion: number };
  'app.getOnboarding': () => Onboarding;
  'settings.get': () => AppSettings;
  /** Changes only the members that are given, and answers all. */
  'settings.set': (params: Partial<AppSettings>) => AppSettings;
  'commandShells.list': () => CommandShellCatalog;
  /** Windows: host-core reports presses of "Alt+Space" while that is the binding. */
  'keyboard.setGlobalShortcut': (params: { binding: string | null }) => { ok: boolean };
}

export interface Onboarding {
  showChecklist: boolean;
  steps: { id: string; title: string; done: boolean; action?: string }[];
}

interface WorkspaceMethods {
  'workspace.get': () => { workspace?: WorkspaceRecord };
  'workspace.set': (params: { path: string }) => { workspace: WorkspaceRecord };
  'workspace.clear': () => { ok: boolean };
  'projects.list': () => { projects: { path: string; name: string }[] };
  'projects.create': (params: { path: string; pluginId?: string }) => {
    project: { id: number; path: string; name: string };
  };
  /** Takes the project and its sessions out of the store; its folder stays. */
  'projects.remove': (params: { path: string }) => { removed: boolean; sessionsRemoved: number };
  'project.groups.list': () => { groups: ProjectGroup[] };
  'project.group.create': (params: { name: string; folders: string[] }) => { group: ProjectGroup };
  'project.group.update': (params: { groupId: string; name: string; folders: string[] }) => {
    group: ProjectGroup;
  };
  'project.group.rename': (params: { groupId: string; name: string }) => { group: ProjectGroup };
  /** The additions of a folder's group to a prompt; nothing for a folder without a group. */
  'project.group.context': (params: { path: string }) => {
    context?: { roots: { path: string }[]; instructions?: string; memory?: ProjectMemory };
  };
  'project.group.memory.get': (params: { groupId: string }) => { memory: ProjectMemory };
  'project.group.memory.set': (params: { groupId: string; entries: ProjectMemoryEntry[] }) => {
    memory: ProjectMemory;
  };
  'project.group.instructions.get': (params: { groupId: string }) => { content: string };
  'project.group.instructions.set': (params: { groupId: string; content: string }) => {
    content: string;
  };
  'project.memory.get': (params: { path: string }) => { memory: ProjectMemory };
  'project.memory.set': (params: {
    path: string;
    entries?: ProjectMemoryEntry[];
    content?: string;
  }) => { memory: ProjectMemory };
}

export interface WorkspaceRecord {
  path: string;
  name: string;
  branch?: string;
  /** The folder is not there: it was moved or deleted, or lies on a disk that is not connected. */
  isMissing?: boolean;
}

export interface ProjectGroup {
  id: string;
  name: string;
  primaryPath: string;
  roots: { path: string; name: string; position: number }[];
  /** Milliseconds since the epoch. */
  lastOpenedAt: number;
  pinned: boolean;
}

/** The agent's memory of a project. */
export interface ProjectMemory {
  /** All of it as one text, for the agent. */
  content: string;
  /** Absent when it was saved as one text. */
  entries?: ProjectMemoryEntry[];
}

export interface ProjectMemoryEntry {
  id: string;
  title: string;
  content: string;
}

/** A provider as it is created or changed. `secretValue` is stored encrypted and never read back. */
export interface ProviderCreateInput {
  name: string;
  vendorKey: string;
  type?: string;
  protocol?: string;
  baseUrl: string;
  authKind: string;
  apiStyle: string;
  headers?: Record<string, string>;
  models: ModelBinding[];
  defaultModelId?: string;
  secretValue?: string;
  enabled?: boolean;
  supportsReasoning?: boolean;
}

interface ProviderMethods {
  'providers.list': (params?: { includeDisabled?: boolean }) => { providers: ProviderRow[] };
  'providers.get': (params: { id: string }) => { provider?: ProviderRow };
  'providers.create': (params: ProviderCreateInput) => { provider: ProviderRow };
  'providers.update': (params: { id: string } & Partial<ProviderCreateInput>) => {
    provider: ProviderRow;
  };
  'providers.delete': (params: { id: string }) => { ok: boolean };
  'providers.reorder': (params: { ids: string[] }) => { providers: ProviderRow[] };
  'providers.getSecret': (params: { id: string }) => { value: string | null };
  /** An empty value takes the secret away. */
  'providers.setSecret': (params: { id: string; value: string }) => { provider: ProviderRow };
  'providers.getCachedModels': (params: { id: string }) => { models: unknown[] };
  'providers.setCachedModels': (params: { id: string; models: unknown[] }) => { ok: boolean };
  'secrets.set': (params: { secretRef: string; value: string }) => { ok: boolean };
  'secrets.has': (params: { secretRef: string }) => { has: boolean };
  'secrets.delete': (params: { secretRef: string }) => { ok: boolean };
  'secrets.getForRuntime': (params: { secretRef: string }) => { value: string | null };
}

interface InboxMethods {
  /** Newest first; `unreadCount` counts all, also beyond the limit. */
  'notification.list': (params?: { limit?: number }) => {
    notifications: NotificationRecord[];
    unreadCount: number;
  };
  'notification.markRead': (params: { id: string }) => { ok: boolean };
  'notification.markAllRead': () => { ok: boolean };
  'notification.clear': () => { ok: boolean };
  'permissions.pending': (params?: { sessionId?: string }) => { requests: ToolPermissionRequest[] };
  'permissions.resolve': (params: PermissionResolution) => {
    ok: boolean;
  };
}

/** A task that runs by itself. Weekdays count from 0, a Monday. */
export interface ScheduledTask {
  id: string;
  title: string;
  prompt: string;
  cadence: 'manual' | 'hourly' | 'daily' | 'weekly';
  schedule: { hour: number; minute: number; weekday: number; weekdays?: number[] } | null;
  enabled: boolean;
  nextRunAt?: string;
  workspacePath?: string;
  permissionMode?: string;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: string;
}

type ScheduledModel = Pick<ScheduledTask, 'providerId' | 'modelId' | 'thinkingLevel'>;

/** The members of a new task, or those to change; a model's member that is null is taken away. */
export type ScheduledTaskInput = Partial<
  Omit<ScheduledTask, 'id' | 'nextRunAt' | keyof ScheduledModel>
> & { [Name in keyof ScheduledModel]: ScheduledModel[Name] | null };

export interface ScheduledRun {
  id: string;
  taskId: string;
  status: 'running' | 'completed' | 'aborted' | 'error';
  startedAt: string;
  finishedAt?: string;
  errorCode?: string;
  /** A run that could not begin has none. */
  sessionId?: string;
}

/** A run that has been opened: its prompt is still to be sent to its session. */
export interface ScheduledLaunch {
  sessionId: string;
  runId: string;
  prompt: string;
}

interface ScheduledMethods {
  'scheduled.list': () => { tasks: ScheduledTask[] };
  'scheduled.create': (params: ScheduledTaskInput) => { task: ScheduledTask };
  'scheduled.update': (params: { id: string } & ScheduledTaskInput) => { task: ScheduledTask };
  'scheduled.delete': (params: { id: string }) => { ok: boolean };
  /** The enabled tasks whose time has come. */
  'scheduled.due': () => { ids: string[] };
  /** Opens a run in a session of its own and sets the task's next time. */
  'scheduled.run': (params: { id: string; automatic?: boolean }) => ScheduledLaunch;
  /** A run that is due could not begin. It is listed as failed once its time is over. */
  'scheduled.refused': (params: { id: string; errorCode: string }) => { ok: boolean };
  'scheduled.finishRun': (params: { runId: string; status: string; errorCode?: string }) => {
    ok: boolean;
  };
  /** Newest first. */
  'scheduled.listRuns': (params?: { limit?: number }) => { runs: ScheduledRun[] };
  'scheduled.import': (params: { tasks: unknown[] }) => { imported: number };
}

/**
 * The tokens that one model used on one day, in the machine's own time. Kept when its sessions are
 * deleted.
 */
export interface TokenUsageDay extends Required<TokenUsage> {
  /** Such as "2026-09-21". */
  day: string;
  providerId: string;
  modelId: string;
  turns: number;
}

interface StatisticsMethods {
  /** The last days, today among them; newest first. A day without any use is left out. */
  'stats.getTokenUsageHistory': (params?: { days?: number }) => { history: TokenUsageDay[] };
}

/** Every request that host-core answers: its parameters and its result. */
export interface HostMethods
  extends AppMethods,
    WorkspaceMethods,
    ProviderMethods,
    InboxMethods,
    ScheduledMethods,
    SessionMethods,
    PlanMethods,
    CollaborationMethods,
    ConfigSyncMethods,
    StatisticsMethods,
    PluginMethods,
    PluginSessionMethods,
    MarketMethods,
    ExtensionMethods,
    McpMethods,
    ToolMethods {}
