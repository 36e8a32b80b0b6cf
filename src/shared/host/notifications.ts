import type {
  PlanExecution,
  PlanningState,
  PlanProposal,
  SessionMode,
  ToolPermissionRequest,
} from '#shared/chat';
import type {
  ConfigSyncArrival,
  ConfigSyncProgress,
  ConfigSyncState,
} from './config-sync-methods.ts';
import type { FileToFetch, PluginInstallProgress } from './market-methods.ts';
import type { ToolResultDetails } from './tools.ts';

/** Messages of host-core to the main process that nobody has asked for. */
export interface HostNotifications {
  'permissions.request': ToolPermissionRequest;
  /** The request is over: the call runs now, or was refused, or stopped. */
  'permissions.answered': Pick<ToolPermissionRequest, 'sessionId' | 'toolCallId'>;
  /** A tool that the desktop runs; answered with "plugins.resolveExecution". */
  'plugins.execute': {
    executionId: string;
    toolName: string;
    args: unknown;
    sessionId?: string;
    turnId?: string;
    toolCallId?: string;
    mode?: SessionMode;
  };
  /** The execution was stopped or has taken too long: its result is no longer wanted. */
  'plugins.cancelExecution': { executionId: string };
  /** The output of a running tool so far, a few times a second; each replaces the one before. */
  'tools.output': { sessionId: string; toolCallId: string; details: ToolResultDetails };
  'plans.changed': PlanChange;
  /** Whoever has asked for it, and also with its project. */
  'session.removed': { sessionId: string };
  'plugin.installProgress': PluginInstallProgress;
  /** A file to be fetched by the desktop, which owns all connections. Ends with "market.fetched". */
  'market.fetch': FileToFetch;
  'market.stopFetch': { fetchId: string };
  'keyboard.shortcut': { binding: string };
  /** Asks for the way to a server while a script chooses it; ends with "configSync.proxyFound". */
  'configSync.findProxy': { lookupId: string; url: string };
  'configSync.changed': ConfigSyncState;
  /** Changes of other devices are in force: what was read before may be out of date. */
  'configSync.arrived': ConfigSyncArrival;
  'configSync.progress': ConfigSyncProgress;
}

export interface PlanChange {
  sessionId: string;
  state: PlanningState;
  kind?: string;
  proposalId?: string;
  proposal?: PlanProposal;
  action?: 'approve' | 'reject';
  executionId?: string;
  executionState?: PlanExecution['state'];
  execution?: PlanExecution;
}
