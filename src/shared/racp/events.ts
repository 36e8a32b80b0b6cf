import type { AgentEvent } from '#shared/chat';
import type {
  RacpApprovalRequest,
  RacpApprovalResult,
  RacpInputRequest,
  RacpSession,
  RacpTurn,
} from './records.ts';

/** A place in the events of a session, or of a host. */
export interface RacpCursor {
  /** Another one after every start of the host: what came before cannot be read on from. */
  epoch: string;
  sequence: number;
}

/** An event of the agent, as it reaches a page. */
interface AgentNews {
  event: AgentEvent;
}

/** The fate of a turn: as the host keeps it, or as the agent tells it. */
type TurnNews = { turn: RacpTurn; event?: undefined } | (AgentNews & { turn?: undefined });

/** A host tells of its sessions; a session tells of its plan. */
type SessionNews =
  { session: RacpSession; event?: undefined } | (AgentNews & { session?: undefined });

interface Payloads {
  'item.started': AgentNews;
  'item.delta': AgentNews;
  'item.completed': AgentNews;
  'tool.progress': AgentNews;
  'turn.queued': TurnNews;
  'turn.started': TurnNews;
  'turn.completed': TurnNews;
  'turn.interrupted': TurnNews;
  'turn.failed': TurnNews;
  'turn.canceled': TurnNews;
  'turn.activity': AgentNews;
  'approval.requested': RacpApprovalRequest;
  'approval.resolved': RacpApprovalResult & { id: string };
  'input.requested': RacpInputRequest;
  'input.resolved': { id: string; status: RacpApprovalResult['status'] };
  'session.created': SessionNews;
  'session.changed': SessionNews;
  'session.archived': SessionNews;
  'host.changed': unknown;
  'terminal.changed': unknown;
  'terminal.output': unknown;
  /** Events were lost: what is known of the session must be read anew. */
  'resync.required': { reason: string };
}

export type RacpEventKind = keyof Payloads;
export type RacpPayload<Kind extends RacpEventKind> = Payloads[Kind];

const EPHEMERAL_KINDS = [
  'turn.activity',
  'item.delta',
  'tool.progress',
  'terminal.output',
] as const;
type RacpEphemeralKind = (typeof EPHEMERAL_KINDS)[number];

/** Whether events of the kind are counted, and can be read again. */
export function isDurableEventKind(kind: string): boolean {
  return !EPHEMERAL_KINDS.includes(kind as RacpEphemeralKind);
}

/** The facts of an event beside its kind and payload. */
export interface RacpEventSource {
  /** The turn's id where the agent runs. */
  turnId?: string;
  /** On what a subagent does: the tool call that runs it, and its name. */
  parentToolCallId?: string;
  agentName?: string;
}

/** Something that has happened in a session, or to the sessions of a host. */
export type RacpEvent = {
  [Kind in RacpEventKind]: RacpEventSource & {
    eventId: string;
    scope: 'session' | 'host';
    /** Absent on those of a host. */
    sessionId?: string;
    epoch: string;
    /** How many durable events there were, this one included. */
    revision: number;
    kind: Kind;
    /** As an ISO 8601 text. */
    occurredAt: string;
    payload: Payloads[Kind];
    // A durable event has a place of its own, the others one behind a durable event.
  } & (Kind extends RacpEphemeralKind
      ? { afterSequence: number; sequence?: undefined }
      : { sequence: number; afterSequence?: undefined });
}[RacpEventKind];
