import type { AskQuestion, PermissionMode, ToolPermissionRequest } from '#shared/chat';
import type { RacpRemoteError } from './errors.ts';

/** What a host takes on unless it is set up otherwise. */
export const RACP_DEFAULT_LIMITS = { maxQueuedTurnsPerSession: 8 };

/** How a turn can end. */
export type RacpTurnEnd = 'completed' | 'interrupted' | 'failed';

export interface RacpTurn {
  id: string;
  sessionId: string;
  status: 'queued' | 'running' | 'canceled' | RacpTurnEnd;
  /** Place among the turns that wait, from 1. */
  queuePosition?: number;
  startedAt?: string;
  error?: RacpRemoteError;
}

/** Something that the agent may not do before somebody agrees. */
export interface RacpApprovalRequest
  extends Partial<
    Pick<ToolPermissionRequest, 'toolName' | 'risk' | 'agentName' | 'parentToolCallId'>
  > {
  id: string;
  kind: 'tool' | 'plan' | 'goal';
  summary: string;
}

/** The first three answer a tool call, the others a plan or a goal. */
export type RacpDecision = 'allow-once' | 'allow-session' | 'deny' | 'approve' | 'reject';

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
  parentToolCallId?: string;
}

/** A place in the events of a session. */
export interface RacpCursor {
  /** Another one after every start of the host: what came before cannot be read on from. */
  epoch: string;
  sequence: number;
}

interface Payloads {
  'turn.queued': RacpTurn;
  'turn.started': RacpTurn;
  'turn.completed': RacpTurn;
  'turn.interrupted': RacpTurn;
  'turn.failed': RacpTurn;
  'turn.canceled': RacpTurn;
  'approval.requested': RacpApprovalRequest;
  'approval.resolved': RacpApprovalResult & { id: string };
  'input.requested': RacpInputRequest;
  'input.resolved': { id: string; status: RacpApprovalResult['status'] };
}

export type RacpEventKind = keyof Payloads;

/** What has happened in a session, in the order of `sequence`. */
export type RacpEvent = {
  [Kind in RacpEventKind]: RacpCursor & {
    sessionId: string;
    kind: Kind;
    occurredAt: string;
    payload: Payloads[Kind];
  };
}[RacpEventKind];

export type RacpPayload<Kind extends RacpEventKind> = Payloads[Kind];
