import type { AgentSidecar } from '#main/children';
import type {
  AgentEventEnvelope,
  AgentPromptRequest,
  CollaborationOrigin,
  QueuePushRequest,
  QueueSummary,
  SessionMode,
  SessionRecord,
  SessionThinkingLevel,
  TranscriptMessage,
} from '#shared/chat';
import type { AppError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { AppSettings } from '#shared/settings';
import type { SidecarParams } from '#shared/sidecar';

/** Read them anew at each use: a restart replaces the children, and the bridge comes late. */
export interface Backends {
  getHost(): HostClient | null;
  getSidecar(): SidecarClient | null;
  getAgentHostBridge(): AgentHostBridge | null;
}

export type SidecarClient = Pick<AgentSidecar, 'call' | 'setProjectInstructionRoot'>;

/** All that a turn needs, resolved afresh for each. */
export interface AgentRuntimeLaunch {
  providerId: string;
  modelId: string;
  projectPath?: string;
  sidecarParams: SidecarParams;
}

export interface LaunchOverrides {
  mode?: SessionMode;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: SessionThinkingLevel;
  turnId?: string;
}

/** Fails with a code when the session cannot run a turn as it is set up. */
export type ResolveAgentRuntimeLaunch = (
  sessionId: string,
  session: Partial<SessionRecord>,
  settings: AppSettings,
  overrides?: LaunchOverrides,
) => Promise<AgentRuntimeLaunch>;

/** How a turn ended, in the words of the turn engine. */
export type EngineTurnStatus = 'completed' | 'interrupted' | 'failed';

/** The turn engine as the rest of the desktop knows it. It queues prompts and watches approvals. */
export interface AgentHostBridge {
  /**
   * Lets the next prompt of the session's queue start. Called whenever a session has become free,
   * also by a prompt that has failed.
   */
  agentHost: { kick(sessionId: string): unknown };
  queue: {
    push(request: QueuePushRequest): Promise<QueueSummary>;
    /** In the order of delivery. */
    list(sessionId: string): QueueSummary[];
    remove(turnId: string): Promise<unknown>;
    prioritize(turnId: string): Promise<unknown>;
    reorder(turnId: string, direction: 'up' | 'down'): Promise<{ moved: boolean }>;
  };
  ingest(envelope: AgentEventEnvelope): void;
  endTurn(
    sessionId: string,
    turnId: string,
    status: EngineTurnStatus,
    error?: AppError & { traceId: string },
  ): unknown;
  /** The end that comes next in the session is an interruption. */
  markAborting(sessionId: string): void;
  /** The user has answered a permission request, or a plan, in the window. */
  settleApproval(
    approvalId: string,
    outcome: { decision?: string; permissionMode?: string },
  ): unknown;
}

/** Keeps the newest state of streaming replies in host-core. No call fails. */
export interface InflightCheckpoints {
  observe(snapshot: { sessionId: string; turnId?: string; message: TranscriptMessage }): void;
  /** Saves what is still to be saved. */
  flush(sessionId: string): Promise<void>;
  /** Forgets the session's reply, whichever it is. */
  settle(sessionId: string): void;
  /** Forgets it when it is the named one. */
  settleIf(sessionId: string, messageId: string): void;
}

/** The message of another session that a prompt delivers; nothing for an ordinary prompt. */
export type ResolveSessionMessageInput = (
  host: HostClient,
  request: AgentPromptRequest,
) => Promise<{ content: string; origin: CollaborationOrigin } | undefined>;
