import type { AppError } from '#shared/errors';
import type { TextKey } from '#shared/texts';
import type { ProposalKind } from './modes.ts';
import type {
  CompactionMark,
  PlanArtifact,
  PlanningState,
  TokenUsage,
  ToolTokenUsage,
  TranscriptMessage,
} from './records.ts';

/** One event of a session's agent, as it travels from the sidecar to the page. */
export interface AgentEventEnvelope {
  sessionId: string;
  /** Milliseconds since the epoch. */
  ts: number;
  event: AgentEvent;
  /** The durable turn; absent on events that the main process adds outside a turn's stream. */
  turnId?: string;
  /** On every event of a subagent: the tool call that runs it, and its name. */
  parentToolCallId?: string;
  agentName?: string;
}

export type AgentEvent =
  | { type: 'agent_start' }
  /** The turn ended well. This and "error" are the only ends a turn has. */
  | { type: 'agent_end' }
  | { type: 'turn_start' }
  | { type: 'turn_end'; subagentUsage?: TokenUsage }
  | { type: 'message_start'; message: TranscriptMessage }
  | MessageUpdateEvent
  | {
      type: 'message_end';
      message: TranscriptMessage;
      /** The reply that a steering message cut short; it comes before the message. */
      precedingAssistant?: TranscriptMessage;
      /** An earlier reply that this one takes the place of. */
      replacesMessageId?: string;
    }
  | {
      type: 'tool_start';
      toolCallId: string;
      toolName: string;
      args: unknown;
      /** Told to a page that comes late, which may have the calls behind it already. */
      callPlace?: number;
    }
  | { type: 'tool_update'; toolCallId: string; partialResult?: unknown }
  | {
      type: 'tool_end';
      toolCallId: string;
      result: unknown;
      isError: boolean;
      toolUsage?: ToolTokenUsage;
    }
  | { type: 'status'; status: AgentStatus }
  | { type: 'compaction_start'; reason: string }
  | {
      type: 'compaction_end';
      reason: string;
      ok: boolean;
      mark?: CompactionMark;
      fallback?: boolean;
      error?: { message: string };
    }
  | {
      type: 'planning_state';
      state: PlanningState;
      proposalId?: string;
      kind?: ProposalKind;
      title?: string;
      question?: string;
      artifact?: PlanArtifact;
      version?: number;
      /** The whole text, for who can't read the artifact. */
      plan?: string;
    }
  | { type: 'tool_permission_request'; request: ToolPermissionRequest }
  | { type: 'asktool_request'; request: AskToolRequest }
  | {
      type: 'user_message_persisted';
      optimisticMessageId: string;
      message: TranscriptMessage;
    }
  /** The turn failed, or was stopped when the code is "TURN_ABORTED". */
  | { type: 'error'; error: AppError & { traceId?: string } };

export type AgentEventType = AgentEvent['type'];

/**
 * A streaming reply. Without `stream` the message is whole; with "delta" only the added texts
 * travel, and `applyMessageUpdate` joins them to what is already there.
 */
export interface MessageUpdateEvent {
  type: 'message_update';
  message: TranscriptMessage;
  stream?: 'delta';
  deltaText?: string;
  deltaThinking?: string;
  resetText?: boolean;
  resetThinking?: boolean;
}

export interface AgentStatus {
  isRunning: boolean;
  pendingToolConfirmations: number;
  currentTurnId?: string;
  planningState?: PlanningState;
  activity?: RunActivity;
}

/** How often one model request is tried again, unless the user wants it tried without limit. */
export const PROVIDER_RETRY_MAX_RETRIES = 10;

/** The present work of a turn, while no text comes. */
export interface RunActivity {
  phase:
    | 'starting'
    | 'waiting-model'
    | 'preparing'
    | 'compacting'
    | 'recovering'
    | 'retrying'
    | 'waiting-subagents';
  since: number;
  attempt?: number;
  infinite?: boolean;
  retryDelayMs?: number;
  error?: { code: string; message: string; networkCode?: string; providerStatus?: number };
  subagentCount?: number;
  agents?: { name: string; lastPhase?: string; lastToolName?: string }[];
}

/** A sentence for the user by the name of its text, since host-core knows no languages. */
export interface PermissionSentence {
  key: Extract<TextKey, `permission.why.${string}` | `permission.covers.${string}`>;
  /** Values for the sentence. Their characters can't change how it reads. */
  values?: Readonly<Record<string, string>>;
}

export interface ToolPermissionRequest {
  requestId: string;
  sessionId: string;
  toolCallId: string;
  toolName: string;
  /** The arguments, each text in them legible. */
  argsPreview: unknown;
  risk: 'low' | 'medium' | 'high';
  /** The effect of the call, in English. */
  reason: string;
  /** The calls that "allow-session" covers, in English. */
  sessionScope?: string;
  /** The same two for a reader of any language. */
  sentences?: Record<'reason' | 'sessionScope', PermissionSentence>;
  agentName?: string;
  parentToolCallId?: string;
}

export type PermissionDecision = 'allow-once' | 'allow-session' | 'deny';

/** The user's answer to a `ToolPermissionRequest`. */
export interface PermissionResolution {
  requestId: string;
  decision: PermissionDecision;
}

export interface AskToolRequest {
  requestId: string;
  sessionId: string;
  /** Empty when the question belongs to no tool call. */
  toolCallId: string;
  questions: AskQuestion[];
}

export interface AskQuestion {
  question: string;
  options: string[];
  multiSelect?: boolean;
}

/** One entry a question: the chosen options or the typed answer, null when it was skipped. */
export type AskAnswers = (string[] | null)[];

/** The user's answers to an `AskToolRequest`. */
export interface AskToolResolution {
  sessionId: string;
  requestId: string;
  answers: AskAnswers;
}
