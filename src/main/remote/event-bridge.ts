import type {
  AgentEvent,
  AgentEventEnvelope,
  AskToolRequest,
  ToolPermissionRequest,
} from '#shared/chat';
import type { SessionPushes } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import type {
  RacpApprovalRequest,
  RacpEvent,
  RacpEventKind,
  RacpInputRequest,
  RacpSession,
} from '#shared/racp';
import { record } from '#shared/values';
import { makeRemoteApprovalRequestId, makeRemoteSessionId } from './ids.ts';
import type { Log } from './log.ts';
import { isMessage } from './records.ts';

/** A remote host has another session, one less, or one that is not as it was. */
export interface RemoteHostLifecycleEvent {
  kind: 'session.created' | 'session.changed' | 'session.archived';
  hostSessionId: string;
  remoteSessionId: string;
  session: RacpSession;
}

export interface RemoteEventBridgeOptions {
  hostKey: string;
  /** The user's name for the machine. */
  label: string;
  emitAgent(envelope: AgentEventEnvelope): void;
  emitSessions(change: SessionPushes['sessionsChanged']): void;
  /** Is told before the window is. */
  onLifecycle?(event: RemoteHostLifecycleEvent): void;
  log?: Log;
}

/** Events of the agent that the window shows as they are. */
const AGENT_NEWS: ReadonlySet<RacpEventKind> = new Set([
  'item.started',
  'item.delta',
  'item.completed',
  'tool.progress',
  'turn.queued',
  'turn.started',
  'turn.completed',
  'turn.interrupted',
  'turn.failed',
  'turn.canceled',
  'turn.activity',
]);

/** These name a session and a request, and so come in events of their own, with ids made here. */
const ASKING: ReadonlySet<unknown> = new Set(['tool_permission_request', 'asktool_request']);

/** These bring a message. */
const MESSAGE_NEWS = /^(?:user_)?message_/;

function agentEventOf({ payload }: RacpEvent): AgentEvent | undefined {
  const event = record(record(payload)?.event);
  if (typeof event?.type !== 'string' || ASKING.has(event.type)) return undefined;
  if (MESSAGE_NEWS.test(event.type) && !isMessage(event.message)) return undefined;
  return event as AgentEvent;
}

function planningEventOf({ payload }: RacpEvent): AgentEvent | undefined {
  const event = record(record(payload)?.event);
  if (event?.state === undefined) return undefined;
  // Neither the session's id nor the plan's file is known here.
  const { sessionId: _sessionId, artifact: _artifact, ...planning } = event;
  return { type: 'planning_state', ...planning } as AgentEvent;
}

/** The remote host says "this computer", which is another one here. */
function sentencesHere(
  sentences: ToolPermissionRequest['sentences'],
  label: string,
): ToolPermissionRequest['sentences'] {
  if (sentences?.reason.key !== 'permission.why.command') return sentences;
  const values = { machine: legibleName(label) };
  return { ...sentences, reason: { key: 'permission.why.commandElsewhere', values } };
}

const toToolPermissionRequest = (
  sessionId: string,
  { id, kind: _kind, summary, ...call }: RacpApprovalRequest,
  label: string,
): ToolPermissionRequest => ({
  toolCallId: '',
  toolName: '',
  argsPreview: null,
  risk: 'medium',
  ...call,
  ...(call.sentences && { sentences: sentencesHere(call.sentences, label) }),
  requestId: makeRemoteApprovalRequestId(sessionId, id),
  sessionId,
  reason: summary,
});

function permissionEventOf(
  sessionId: string,
  payload: unknown,
  label: string,
): AgentEvent | undefined {
  const { id, kind } = record(payload) ?? {};
  // A plan or goal is known from the session's planning events.
  if (typeof id !== 'string' || kind !== 'tool') return undefined;
  const request = toToolPermissionRequest(sessionId, payload as RacpApprovalRequest, label);
  return { type: 'tool_permission_request', request };
}

const toAskToolRequest = (
  sessionId: string,
  { id, toolCallId, parentToolCallId, questions }: RacpInputRequest,
): AskToolRequest => ({
  requestId: id,
  sessionId,
  toolCallId: toolCallId ?? parentToolCallId ?? '',
  questions: questions.map(({ question, options, multiSelect }) => ({
    question,
    options,
    multiSelect,
  })),
});

function questionEventOf(sessionId: string, payload: unknown): AgentEvent | undefined {
  const { id, questions } = record(payload) ?? {};
  if (typeof id !== 'string' || !Array.isArray(questions)) return undefined;
  return {
    type: 'asktool_request',
    request: toAskToolRequest(sessionId, payload as RacpInputRequest),
  };
}

/** The session that an event of the remote host itself is about. */
function extractSessionRef({ payload }: RacpEvent): RacpSession | undefined {
  const session = record(record(payload)?.session);
  return typeof session?.id === 'string' ? (session as unknown as RacpSession) : undefined;
}

/** Tells the window what happens on a remote host, as if it happened here. */
export function createRemoteEventBridge(options: RemoteEventBridgeOptions) {
  const { hostKey, label, emitAgent, emitSessions, onLifecycle, log } = options;

  function tellOfHost(event: RacpEvent): void {
    const session = extractSessionRef(event);
    if (!session) {
      log?.('warn', `host-scope ${event.kind} carried no session`, event);
      return;
    }
    const { kind: told } = event;
    const kind =
      told === 'session.created' || told === 'session.changed' ? told : 'session.archived';
    const remoteSessionId = makeRemoteSessionId(hostKey, session.id);
    onLifecycle?.({ kind, hostSessionId: session.id, remoteSessionId, session });
    emitSessions({
      reason: `remote.${kind}`,
      ...(kind === 'session.created' && { selectSessionId: remoteSessionId }),
    });
  }

  function tellOfSession(event: RacpEvent): void {
    if (typeof event.sessionId !== 'string') return;
    const { kind, turnId, parentToolCallId, agentName, occurredAt, payload } = event;
    const sessionId = makeRemoteSessionId(hostKey, event.sessionId);
    const tell = (agentEvent: AgentEvent | undefined, ts = Date.parse(occurredAt)) => {
      if (!agentEvent) return;
      emitAgent({
        sessionId,
        ...(turnId && { turnId }),
        ts: ts || Date.now(),
        event: agentEvent,
        ...(parentToolCallId && { parentToolCallId }),
        ...(agentName && { agentName }),
      });
    };
    if (AGENT_NEWS.has(kind)) tell(agentEventOf(event));
    else if (kind === 'session.changed') tell(planningEventOf(event));
    // The time to answer is counted from here, as the other machine's clock may be wrong.
    else if (kind === 'approval.requested')
      tell(permissionEventOf(sessionId, payload, label), Date.now());
    else if (kind === 'input.requested') tell(questionEventOf(sessionId, payload), Date.now());
  }

  return {
    /** Never fails. */
    handle(event: RacpEvent): void {
      try {
        if (event.scope === 'host') tellOfHost(event);
        else if (event.scope === 'session') tellOfSession(event);
      } catch (error) {
        log?.('warn', `remote event bridge failed on ${event.kind}`, error);
      }
    },
  };
}
