import type {
  AskQuestion,
  PermissionMode,
  SessionRecord,
  ToolPermissionRequest,
  TranscriptMessage,
} from '#shared/chat';
import type { RacpRemoteError } from './errors.ts';

/** The limits of a host that is not set up otherwise. */
export const RACP_DEFAULT_LIMITS = { maxQueuedTurnsPerSession: 8 };

/** How a turn can end. */
export type RacpTurnEnd = 'completed' | 'interrupted' | 'failed';

export interface RacpTurn {
  id: string;
  sessionId: string;
  status: 'queued' | 'running' | 'canceled' | RacpTurnEnd;
  /** Place among the turns that wait, from 1. */
  queuePosition?: number;
  /** The id of the message that it answers, where its sender gave one. */
  messageId?: string;
  startedAt?: string;
  error?: RacpRemoteError;
}

/**
 * Something that the agent may not do before somebody agrees. Of a tool call it has all that the
 * user should see before that, and the call's id: the request is over when the call is.
 */
export interface RacpApprovalRequest
  extends Partial<
    Omit<ToolPermissionRequest, 'requestId' | 'sessionId' | 'reason' | 'sessionScope'>
  > {
  id: string;
  kind: 'tool' | 'plan' | 'goal';
  /** The effect of the call, and the calls that "allow-session" covers, in English. */
  summary: string;
}

/** The first three answer a tool call, the others a plan or a goal. */
export const RACP_DECISIONS = ['allow-once', 'allow-session', 'deny', 'approve', 'reject'] as const;
export type RacpDecision = (typeof RACP_DECISIONS)[number];

export interface RacpApprovalResult {
  /** "expired" when nobody answered in time, "canceled" when the turn ended before. */
  status: 'resolved' | 'expired' | 'canceled';
  decision?: RacpDecision;
  permissionMode?: PermissionMode;
}

/** Questions of the agent to the user. */
export interface RacpInputRequest {
  id: string;
  questions: AskQuestion[];
  /** The call that waits for the answers. */
  toolCallId?: string;
  parentToolCallId?: string;
}

/** A session as its host tells of it. */
export interface RacpSession
  extends Pick<
    SessionRecord,
    | 'id'
    | 'title'
    | 'mode'
    | 'planningState'
    | 'permissionMode'
    | 'modelId'
    | 'thinkingLevel'
    | 'messageCount'
    | 'createdAt'
    | 'updatedAt'
  > {
  status: 'idle' | 'running' | 'waiting_permission' | 'aborted' | 'error';
  /** Of the turn that runs: the id that the turn's events carry. */
  activeTurnId?: string;
}

/** A session with all that was said in it. */
export interface RacpSessionSnapshot {
  session: RacpSession;
  /** Oldest first. What still streams comes as events. */
  items: { id: string; content: TranscriptMessage }[];
  queuedTurns: RacpTurn[];
  /** Whether there is more before the first item. */
  hasMoreHistory: boolean;
}
