import type {
  AskAnswers,
  PermissionMode,
  PromptAttachment,
  SessionMode,
  SessionThinkingLevel,
} from '#shared/chat';
import type { RacpCursor, RacpEvent } from './events.ts';
import type {
  RacpApprovalResult,
  RacpDecision,
  RacpSession,
  RacpSessionSnapshot,
  RacpTurn,
} from './records.ts';

export const RACP_PROTOCOL_VERSION = '1.0';
/** The path at which a host answers web sockets, and the one subprotocol that it speaks there. */
export const RACP_WS_PATH = '/v1/racp/ws';
export const RACP_WS_SUBPROTOCOL = 'wexa-racp.v1.jsonrpc';

/** Goes with whatever decides or starts something. */
export interface RacpRequestContext {
  requestId: string;
  idempotencyKey?: string;
}

interface SessionId {
  /** The host's own id of the session. */
  sessionId: string;
}

interface TurnId {
  turnId: string;
}

export type RacpCapability =
  | 'eventReplay'
  | 'approvals'
  | 'inputRequests'
  | 'attachments'
  | 'turnQueue'
  | 'hostEvents'
  | 'history'
  | 'toolRelay'
  | 'terminal';

interface ConnectionMethods {
  /** The first request: nothing else is answered before it. */
  'connection/initialize': (params: {
    protocolVersion: string;
    client: { name: string; version: string };
    bindings: string[];
    capabilities: Partial<Record<RacpCapability, boolean>>;
  }) => {
    protocolVersion: string;
    host: { id: string; name: string; version: string };
    capabilities: Partial<Record<RacpCapability, boolean>>;
  };
  /** The only one for a connection that a pairing token has opened, which then serves no more. */
  'connection/pair': (params: { deviceLabel?: string }) => { deviceToken: string };
}

interface WatchMethods {
  /**
   * Subscribes to the events from now on, or since `after`: of one session, or of the host's list
   * of them. "CURSOR_EXPIRED" when too much has happened since. Asking twice does no harm.
   */
  'events/subscribe': (
    params: { after?: RacpCursor } & (
      | { scope: 'host'; sessionId?: undefined }
      | ({ scope: 'session' } & SessionId)
    ),
  ) => { cursor: RacpCursor };
  /** Newest change first. */
  'session/list': () => { sessions: RacpSession[] };
  'session/get': (params: SessionId) => { session: RacpSession };
  /**
   * Lets a queue of an earlier run go on. With a snapshot, whoever watches the session is told
   * again of the reply that is being written, of running calls, and of open requests. The snapshot
   * waits for the message that is named, if that arrives just now.
   */
  'session/attach': (
    params: SessionId & { includeSnapshot?: boolean; arrivingMessageId?: string },
  ) => {
    session: RacpSession;
    snapshot?: RacpSessionSnapshot;
  };
}

interface SessionMethods {
  /** The model is one of the host's own provider. */
  'session/configure': (
    params: SessionId & {
      mode?: SessionMode;
      providerId?: string;
      modelId?: string;
      thinkingLevel?: SessionThinkingLevel;
      permissionMode?: PermissionMode;
    },
  ) => { session: RacpSession };
  'session/fork': (params: SessionId & { title?: string; throughMessageId?: string }) => {
    session: RacpSession;
  };
  'session/rename': (params: SessionId & { title: string }) => { ok: true };
  'session/delete': (params: SessionId) => { ok: true };
  /** Answers at once. What comes of it are events. */
  'session/compact': (params: SessionId) => { accepted: true };
}

interface TurnMethods {
  /** The same idempotency key is answered with the same turn. */
  'turn/start': (
    params: SessionId & {
      idempotencyKey?: string;
      /** Whether a prompt for a busy session waits or is refused; "reject_if_busy" when absent. */
      admission?: 'reject_if_busy' | 'queue';
      input: {
        text: string;
        attachments?: PromptAttachment[];
        sessionMessageId?: string;
        /** The id that the message has from its sender on. */
        messageId?: string;
      };
      context: RacpRequestContext;
    },
  ) => { accepted: boolean; turn: RacpTurn };
  /** Lets the turn end at its next pause. */
  'turn/stop': (params: TurnId) => { requested: boolean };
  /** What waits behind it stays there when the `queueRests`: the user puts the session away. */
  'turn/interrupt': (params: TurnId & { queueRests?: boolean }) => { ok: true };
  /** Answers what came of the request, which is another decision when that came first. */
  'approval/respond': (params: {
    approvalId: string;
    decision: RacpDecision;
    permissionMode?: PermissionMode;
    context: RacpRequestContext;
  }) => RacpApprovalResult;
  'input/respond': (params: {
    inputId: string;
    answers: AskAnswers;
    context: RacpRequestContext;
  }) => RacpApprovalResult;
}

/** Requests of a client to its host, each answered within 15 s. */
export interface RacpMethods extends ConnectionMethods, WatchMethods, SessionMethods, TurnMethods {}

/** Messages between the two that have no answer. */
export interface RacpNotifications {
  /** By the client, after the answer to its first request. */
  'notifications/initialized': Record<string, never>;
  'session/event': RacpEvent;
  /** No more events of this subscription come. */
  'events/closed': { scope: 'session' | 'host'; sessionId?: string; reason: string };
}
