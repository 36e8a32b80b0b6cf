import { createHash, randomUUID } from 'node:crypto';
import { inTime } from '#main/core';
import type { AgentEventEnvelope, AskAnswers, AskToolRequest, PermissionMode } from '#shared/chat';
import type { QueueRecord } from '#shared/host';
import {
  isAllowed,
  type RacpApprovalRequest,
  type RacpApprovalResult,
  type RacpCursor,
  type RacpDecision,
  RacpError,
  type RacpEvent,
  type RacpInputRequest,
  type RacpPrincipal,
  type RacpRemoteError,
  type RacpTurn,
  type RacpTurnEnd,
  requireRole,
} from '#shared/racp';
import { EventStream } from './events.ts';
import { type OpenRequest, OpenRequests, requestOf, toolRequest } from './open-requests.ts';
import type { ApprovalsPort, QueueEntry, SessionSummary, TurnInput, TurnPorts } from './ports.ts';
import { HostedSession } from './session.ts';
import { HostedTurns, requestOfStored } from './turns.ts';

export interface AgentHostOptions extends TurnPorts {
  approvals: ApprovalsPort;
}

export interface TurnRequest {
  sessionId: string;
  /** Whether a prompt for a busy session waits or is refused. */
  admission: 'queue' | 'reject_if_busy';
  /** A request that comes again under the same key is answered with the same turn. */
  idempotencyKey?: string;
  input: TurnInput;
  /** The turn may do no more than this, even where its session may. */
  permissionMode?: PermissionMode | undefined;
  context: { requestId: string };
  /**
   * Answer after so many milliseconds although the agent has yet to take the turn. `onLateFailure`
   * is told when it does not take it after all.
   */
  patience?: { ms: number; onLateFailure(error: unknown, turn: RacpTurn): void };
}

/** How the user has stopped a session. */
export interface SessionStop {
  /** They put it away, so that nothing is to begin there. */
  queueRests?: boolean | undefined;
}

/** A session as somebody finds it who begins to watch it. */
export interface Attachment {
  session: SessionSummary;
  queuedTurns: RacpTurn[];
  approvals: RacpApprovalRequest[];
  inputs: RacpInputRequest[];
  /** Stands behind all of this. */
  cursor: RacpCursor;
  detach(): void;
}

/**
 * Admits the turns of all sessions: one at a time in each, the others wait in the session's queue.
 * Knows which turns run and what they wait for, but does nothing itself: the ports do.
 */
export class AgentHost {
  readonly #options: AgentHostOptions;
  readonly #epoch = randomUUID();
  readonly #sessions = new Map<string, HostedSession>();
  readonly #turns = new HostedTurns();
  readonly #requests = new OpenRequests((id, { sessionId, input }, result) => {
    const { events } = this.#session(sessionId);
    if (input) events.publish('input.resolved', { id, status: result.status });
    else events.publish('approval.resolved', { id, ...result });
  });

  constructor(options: AgentHostOptions) {
    this.#options = options;
  }

  /**
   * Takes up the queues of an earlier run. They stand still until somebody who may start turns
   * attaches to the session or moves one of its turns. Calling it again does no harm.
   */
  async start(): Promise<void> {
    const { queueStore } = this.#options;
    const restored = new Map<string, QueueRecord[]>();
    /** Asked for again since the start, so they have other turns by now. */
    const repeated: string[] = [];
    for (const stored of await queueStore.list()) {
      const { id, sessionId } = stored;
      if (this.#turns.find(id)) continue;
      if (this.#turns.isRepeated(requestOfStored(stored))) repeated.push(id);
      else restored.set(sessionId, [...(restored.get(sessionId) ?? []), stored]);
    }
    for (const [sessionId, records] of restored) this.#session(sessionId).restore(records);
    for (const id of repeated) await queueStore.remove(id);
  }

  /** Starts a turn, or queues it while the session is busy. Fails when it cannot start. */
  async startTurn(
    principal: RacpPrincipal,
    request: TurnRequest,
  ): Promise<{ accepted: true; turn: RacpTurn; cursor: RacpCursor }> {
    requireRole(principal, 'turn/start');
    const { sessionId, idempotencyKey, input, patience } = request;
    const { text, sessionMessageId, attachments } = input;
    const content = JSON.stringify([sessionId, text, sessionMessageId, attachments]);
    const inputHash = createHash('sha256').update(content).digest('hex');
    const key = { subject: principal.subject, idempotencyKey, inputHash };

    const session = this.#session(sessionId);
    const turn = await session.admit(principal, key, {
      input,
      mayWait: request.admission === 'queue',
      permissionMode: request.permissionMode,
    });
    const hasStarted = Promise.resolve(turn.started).then(() => true);
    const isInTime = patience ? await inTime(hasStarted, patience.ms) : await hasStarted;
    if (!isInTime) {
      hasStarted.catch((error) => patience?.onLateFailure(error, session.view(turn)));
    }
    return { accepted: true, turn: session.view(turn), cursor: session.events.cursor };
  }

  /**
   * Has `begin` put a turn in the place of earlier ones, the running one included. "AGENT_BUSY"
   * when a turn of the queue came first.
   */
  async replaceTurn<Result>(
    principal: RacpPrincipal,
    sessionId: string,
    begin: () => Promise<Result>,
  ): Promise<Result> {
    requireRole(principal, 'turn/start');
    return this.#session(sessionId).replace(begin);
  }

  getTurn(turnId: string): RacpTurn {
    const turn = this.#turns.get(turnId);
    return this.#session(turn.sessionId).view(turn);
  }

  /** The id that a turn goes by where the agent runs: its own until it has started. */
  runtimeIdOf(turnId: string): string {
    return this.#turns.get(turnId).runtimeId ?? turnId;
  }

  /** The limit of a turn, which also holds for what it has others do. */
  limitOf(turnId: string): PermissionMode | undefined {
    return this.#turns.find(turnId)?.limit;
  }

  /** Whether a turn that has come from another session had to be left to the user. */
  isLeftToUser(turnId: string): boolean {
    return this.#turns.find(turnId)?.isLeftToUser === true;
  }

  /** The turns that wait, in the order of their delivery. */
  queueEntries(sessionId: string): QueueEntry[] {
    return this.#sessions.get(sessionId)?.entries() ?? [];
  }

  /** The events of a session, for those who add to them or follow them for long. */
  eventsOf(sessionId: string): EventStream {
    return this.#session(sessionId).events;
  }

  /** Tells the session's watchers again what its agent waits for: one of them may be new. */
  tellRequests(sessionId: string): void {
    const { events } = this.#session(sessionId);
    for (const { approval, input } of this.#requests.pending(sessionId)) {
      if (approval) events.publish('approval.requested', approval);
      if (input) events.publish('input.requested', input);
    }
  }

  /** Whether a tool call of the session waits for permission. */
  needsApproval(sessionId: string): boolean {
    return this.#requests.pending(sessionId).some(({ approval }) => approval?.kind === 'tool');
  }

  /** The open questions of the session's agent. */
  openQuestions(sessionId: string): AskToolRequest[] {
    return this.#requests.pending(sessionId).flatMap(({ input, toolCallId = '' }) => {
      if (!input) return [];
      return { requestId: input.id, sessionId, toolCallId, questions: input.questions };
    });
  }

  async cancelTurn(principal: RacpPrincipal, turnId: string): Promise<RacpTurn> {
    const session = this.#controlled(principal, turnId);
    const canceled = await session.cancel(({ id }) => id === turnId);
    const turn = this.getTurn(turnId);
    if (canceled || turn.status === 'canceled') return turn;
    throw new RacpError(
      'CONFLICT',
      'the queued message has already started; use Stop to stop the running turn',
    );
  }

  /** Cancels the turn that is to deliver the message; false when none waits. */
  async cancelSessionMessage(
    principal: RacpPrincipal,
    sessionId: string,
    messageId: string,
  ): Promise<boolean> {
    requireRole(principal, 'turn/start');
    const canceled = await this.#session(sessionId).cancel(
      ({ input }) => input.sessionMessageId === messageId,
    );
    return canceled !== undefined;
  }

  /**
   * Leaves what other sessions send to the user, until they go on in the session: they have stopped
   * it, or it comes from an earlier run. When its `queueRests`, their own prompts wait, too.
   */
  leaveToUser(sessionId: string, { queueRests = false }: SessionStop = {}): void {
    this.#session(sessionId).leaveToUser(queueRests ? 'all' : 'messages');
  }

  /** Leaves all queues as a restart does: each goes on when somebody asks for that. */
  rest(): void {
    for (const session of this.#sessions.values()) session.rest();
  }

  async prioritizeTurn(principal: RacpPrincipal, turnId: string): Promise<void> {
    await this.#controlled(principal, turnId).prioritize(turnId);
  }

  async reorderTurn(
    principal: RacpPrincipal,
    turnId: string,
    direction: 'up' | 'down',
  ): Promise<{ moved: boolean }> {
    return { moved: await this.#controlled(principal, turnId).reorder(turnId, direction) };
  }

  /** The session was deleted, and nobody will ask for it again. */
  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  /** The session may be free: its next turn can start. */
  kick(sessionId: string): void {
    void this.#sessions.get(sessionId)?.deliverNext();
  }

  /** Any session may be free. */
  kickAll(): void {
    for (const session of this.#sessions.values()) void session.deliverNext();
  }

  /** The back ends can be reached again: queues that had to wait for them go on. */
  retry(): void {
    for (const session of this.#sessions.values()) session.retry();
  }

  /** Learns from what the agent tells. A turn that ends here has been `interrupted` or is done. */
  ingest(envelope: AgentEventEnvelope, { interrupted }: { interrupted: boolean }): void {
    const { sessionId, event, turnId, parentToolCallId } = envelope;
    const asked = requestOf(envelope);
    if (asked) this.#ask(...asked);
    if (event.type === 'tool_end') this.#requests.callEnded(sessionId, event.toolCallId);
    if (parentToolCallId) return;

    if (event.type === 'agent_start' && turnId) this.#session(sessionId).begun(turnId);
    if (event.type === 'agent_end' && turnId) {
      this.endTurn(sessionId, turnId, interrupted ? 'interrupted' : 'completed');
    }
    if (event.type === 'error' && turnId) {
      const { code, message, retriable = false, traceId = '', details } = event.error;
      const error = { code, message, retriable, traceId, details };
      this.endTurn(sessionId, turnId, 'failed', { error });
    }
  }

  /** A turn has ended. It may have been told before; the queue goes on in any case. */
  endTurn(
    sessionId: string,
    turnId: string,
    status: RacpTurnEnd,
    { error }: { error?: RacpRemoteError } = {},
  ): void {
    const session = this.#session(sessionId);
    session.ended(turnId, status, error);
    if (!session.isRunning) this.#requests.turnEnded(sessionId);
    this.kick(sessionId);
  }

  /**
   * Takes note of an answer that was given past the engine. Null for an approval that it does not
   * know.
   */
  settleApprovalExternally(
    approvalId: string,
    outcome: { decision?: RacpDecision; permissionMode?: PermissionMode },
  ): RacpApprovalResult | null {
    this.#requests.settle(approvalId, { status: 'resolved', ...outcome });
    const request = this.#requests.find(approvalId);
    // A plan that waits for its answer keeps the queue waiting too. One of an earlier run is
    // unknown here, and may be that of any session.
    for (const session of this.#sessions.values()) {
      if (!request || request.sessionId === session.id) void session.deliverNext();
    }
    return request?.approval ? (request.result ?? null) : null;
  }

  /**
   * Watches a session: calls `onEvent` with what came after the cursor, if one is given, and with
   * all that comes. Lets a queue of an earlier run go on when the principal may start turns.
   */
  async attach(
    principal: RacpPrincipal,
    {
      sessionId,
      after,
      onEvent,
    }: { sessionId: string; after?: RacpCursor; onEvent(event: RacpEvent): void },
  ): Promise<Attachment> {
    requireRole(principal, 'session/attach');
    const [summary, pendingTools] = await Promise.all([
      this.#options.sessions.get(sessionId),
      this.#options.approvals.listPendingTools(sessionId),
    ]);
    if (!summary) throw new RacpError('NOT_FOUND', `session ${sessionId} is unknown`);
    for (const request of pendingTools) this.#ask(...toolRequest(request));

    const session = this.#session(sessionId);
    const detach = session.events.subscribe(onEvent, after);
    const pending = this.#requests.pending(sessionId);
    const attachment = {
      session: summary,
      queuedTurns: session.entries().map(({ turn }) => turn),
      approvals: pending.flatMap(({ approval }) => approval ?? []),
      inputs: pending.flatMap(({ input }) => input ?? []),
      cursor: session.events.cursor,
      detach,
    };
    if (isAllowed(principal, 'turn/start')) session.attended();
    return attachment;
  }

  /** Says something to a turn that runs. */
  async steerTurn(
    principal: RacpPrincipal,
    turnId: string,
    { text: content, ...input }: TurnInput,
  ): Promise<{ accepted: boolean }> {
    requireRole(principal, 'turn/start');
    const turn = this.#running(turnId);
    return this.#options.runtime.steer({ ...turn, content, ...input });
  }

  /** Lets a turn end at its next pause. */
  async stopTurn(principal: RacpPrincipal, turnId: string): Promise<{ requested: boolean }> {
    requireRole(principal, 'turn/stop');
    return this.#options.runtime.stop(this.#running(turnId).sessionId);
  }

  /** The user's Stop, on another machine. */
  async interruptTurn(principal: RacpPrincipal, turnId: string, stop?: SessionStop): Promise<void> {
    requireRole(principal, 'turn/interrupt');
    const turn = this.#running(turnId);
    this.leaveToUser(turn.sessionId, stop);
    await this.#options.runtime.abort(turn.sessionId, turn.turnId);
  }

  /** Answers what came of the approval, which is another decision when that came first. */
  async respondApproval(
    principal: RacpPrincipal,
    {
      approvalId,
      decision,
      permissionMode,
    }: { approvalId: string; decision: RacpDecision; permissionMode?: PermissionMode },
  ): Promise<RacpApprovalResult> {
    requireRole(principal, 'approval/respond');
    const request = this.#requests.find(approvalId);
    if (!request?.approval) throw new RacpError('NOT_FOUND', `approval ${approvalId} is unknown`);
    if (decision === 'allow-session' && !principal.pairedDevice) {
      throw new RacpError('FORBIDDEN', 'only the user at this machine can allow a whole session');
    }
    const { approvals } = this.#options;
    const { sessionId, version, approval } = request;
    const isContract = decision === 'approve' || decision === 'reject';
    if (isContract === (approval.kind === 'tool')) {
      throw new RacpError('INVALID_ARGUMENT', `${decision} does not answer a ${approval.kind}`);
    }
    const mode = permissionMode && { permissionMode };
    const result = await this.#requests.answer(
      approvalId,
      request,
      { status: 'resolved', decision, ...mode },
      () =>
        isContract
          ? approvals.resolveContract({
              proposalId: approvalId,
              sessionId,
              action: decision,
              version,
              ...mode,
            })
          : approvals.resolveTool(approvalId, decision),
    );
    this.kick(sessionId);
    return result;
  }

  async respondInput(
    principal: RacpPrincipal,
    { inputId, answers }: { inputId: string; answers: AskAnswers },
  ): Promise<RacpApprovalResult> {
    requireRole(principal, 'input/respond');
    const request = this.#requests.find(inputId);
    if (!request?.input) throw new RacpError('NOT_FOUND', `input request ${inputId} is unknown`);
    const { sessionId } = request;
    return this.#requests.answer(inputId, request, { status: 'resolved' }, () =>
      this.#options.runtime.respondInput({ sessionId, requestId: inputId, answers }),
    );
  }

  #session(sessionId: string): HostedSession {
    const known = this.#sessions.get(sessionId);
    if (known) return known;
    const events = new EventStream(this.#epoch, sessionId);
    const session = new HostedSession(sessionId, events, this.#turns, this.#options);
    this.#sessions.set(sessionId, session);
    return session;
  }

  /** The session of a turn that the principal may cancel or move. */
  #controlled(principal: RacpPrincipal, turnId: string): HostedSession {
    requireRole(principal, 'turn/start');
    return this.#session(this.#turns.get(turnId).sessionId);
  }

  /** A turn by its id where the agent runs. */
  #running(id: string): { sessionId: string; turnId: string } {
    const { sessionId, status, runtimeId } = this.#turns.get(id);
    if (status === 'running' && runtimeId) return { sessionId, turnId: runtimeId };
    throw new RacpError('CONFLICT', 'the turn does not run');
  }

  #ask(id: string, request: OpenRequest): void {
    if (!this.#requests.add(id, request)) return;
    const { events } = this.#session(request.sessionId);
    if (request.approval) events.publish('approval.requested', request.approval);
    if (request.input) events.publish('input.requested', request.input);
  }
}
