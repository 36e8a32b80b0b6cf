import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { outboxEntry, type PersistenceOutbox } from '#main/outbox';
import {
  type AgentEvent,
  type AgentEventEnvelope,
  applyMessageUpdate,
  endedToolRow,
  interruptedToolRow,
  type MessageUpdateEvent,
  saysNothing,
  type ToolStart,
  type TranscriptMessage,
} from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { TurnStatus } from '#shared/host';
import { factsOf } from '#shared/tools';
import { record } from '#shared/values';
import type { PlanRuntime } from '../plans/runtime.ts';
import type { InflightCheckpoints } from '../ports.ts';
import type { SessionCoordination } from '../turns/coordination.ts';
import { createBranchArchive } from './branch-archive.ts';

export interface EventPersistenceOptions {
  backends: Backends;
  coordination: SessionCoordination;
  plans: Pick<PlanRuntime, 'finishTurn' | 'executions'>;
  inflightCheckpointer: InflightCheckpoints;
  persistenceOutbox: Pick<PersistenceOutbox, 'enqueue' | 'flush' | 'hold' | 'held' | 'size'>;
  logger: Pick<Logger, 'app'>;
  emitAgentEvent(envelope: AgentEventEnvelope): void;
}

type EventOf<Type> = Extract<AgentEvent, { type: Type }>;

/** The message with the subagent that it comes from. */
function subagentTagged(
  message: TranscriptMessage,
  { parentToolCallId, agentName }: AgentEventEnvelope,
): TranscriptMessage {
  return parentToolCallId
    ? { ...message, parentToolCallId, ...(agentName && { agentName }) }
    : message;
}

/** A failed or aborted message without text, tool calls or a reason is not worth keeping. */
const leavesNothing = (message: TranscriptMessage) =>
  (message.status === 'error' || message.status === 'aborted') &&
  saysNothing(message) &&
  !message.error;

/**
 * Makes the durable record of what an agent does: the transcript's messages in their order, the
 * last state of a reply that still streams, the use of the model, and the end of the turn.
 */
export interface EventPersistence {
  /**
   * Takes each event of the sidecar after all receivers have seen it, and waits for nothing.
   * Answers the transcript's row for a tool call that has ended.
   */
  persistAgentEvent(envelope: AgentEventEnvelope): TranscriptMessage | undefined;
  /** The reply that a session's main agent is giving, as far as it has come. */
  replyUnderWay(sessionId: string): TranscriptMessage | undefined;
  /** Done when host-core has all that was said so far, or cannot take it now. Never fails. */
  stored(): Promise<void>;
  /**
   * The sidecar is gone, perhaps with an earlier run of the application. Its unfinished replies
   * stay as far as they came. Behind them come the calls that it was cut off in, and what the
   * user said that it has not read.
   */
  keepLastWords(): void;
}

export function createEventPersistence(options: EventPersistenceOptions): EventPersistence {
  const { backends, coordination, plans, inflightCheckpointer, persistenceOutbox, logger } =
    options;
  const { activeTurns, activeToolCalls } = coordination;
  const archiveBranch = createBranchArchive(options);
  /** The reply under way of each session's main agent, as far as it has come. */
  const streaming = new Map<string, TranscriptMessage>();
  /** Replies that the user has cut short. They hold their place in the transcript, even empty. */
  const steeringReplies = new Set<string>();
  /** The rows that running calls leave if they are cut off. */
  const unfinishedCalls = new Map<string, (endedAt?: number) => TranscriptMessage>();

  const turnOf = ({ sessionId, turnId }: AgentEventEnvelope) =>
    turnId ?? activeTurns.get(sessionId);

  function store(
    sessionId: string,
    message: TranscriptMessage,
    turnId: string | undefined,
    failure: string,
  ): void {
    persistenceOutbox
      .enqueue(outboxEntry(sessionId, message, turnId), backends.getHost)
      .catch((error) => {
        const { toolCallId } = message;
        const fields = { sessionId, toolCallId, data: messageOf(error) };
        logger.app('persistence', 'warn', failure, fields);
      });
  }

  function markPlanSubmission(envelope: AgentEventEnvelope): void {
    const turnId = turnOf(envelope);
    if (turnId) coordination.markPlanSubmission(envelope.sessionId, turnId);
  }

  /** Keeps the state of a reply that streams. */
  function followReply(envelope: AgentEventEnvelope, update: MessageUpdateEvent): void {
    const { sessionId } = envelope;
    const message = applyMessageUpdate(streaming.get(sessionId), update);
    streaming.set(sessionId, message);
    inflightCheckpointer.observe({ sessionId, turnId: turnOf(envelope), message });
  }

  function endReply(envelope: AgentEventEnvelope, message: TranscriptMessage): void {
    const { sessionId } = envelope;
    streaming.delete(sessionId);
    inflightCheckpointer.observe({ sessionId, turnId: turnOf(envelope), message });
    // A newer reply may have begun by then; its state is not ours to forget.
    const settle = () => inflightCheckpointer.settleIf(sessionId, message.id);
    void inflightCheckpointer.flush(sessionId).then(settle, settle);
  }

  function storeReply(envelope: AgentEventEnvelope, message: TranscriptMessage): void {
    const wasCut = steeringReplies.delete(message.id);
    if (leavesNothing(message) && !wasCut) return;
    const { sessionId } = envelope;
    const failure = 'assistant message persistence enqueue failed';
    store(sessionId, subagentTagged(message, envelope), activeTurns.get(sessionId), failure);
  }

  /** A message that the user has put into the running turn, and the reply that it cut short. */
  function storeSteering(
    envelope: AgentEventEnvelope,
    { message, precedingAssistant }: EventOf<'message_end'>,
  ): void {
    if (precedingAssistant?.role === 'assistant') steeringReplies.add(precedingAssistant.id);
    for (const said of [precedingAssistant, message]) {
      if (!said) continue;
      store(envelope.sessionId, said, turnOf(envelope), 'steering transcript enqueue failed');
    }
  }

  function holdBack(sessionId: string, row: TranscriptMessage, turnId: string | undefined): void {
    persistenceOutbox.hold(outboxEntry(sessionId, row, turnId)).catch((error) => {
      const fields = { sessionId, toolCallId: row.id, data: messageOf(error) };
      logger.app('persistence', 'warn', 'running tool could not be noted', fields);
    });
  }

  function unfinished(toolCallId: string, start: ToolStart, shown?: unknown) {
    const row = (endedAt?: number) => interruptedToolRow(toolCallId, start, shown, endedAt);
    unfinishedCalls.set(toolCallId, row);
    return row;
  }

  /**
   * Notes a running call as cut off, so that a crash can't have its work done again. The outbox
   * holds the row back until the end of the call takes its place.
   */
  function startToolCall(envelope: AgentEventEnvelope, event: EventOf<'tool_start'>): void {
    const { sessionId } = envelope;
    const { toolCallId, toolName } = event;
    const turnId = turnOf(envelope);
    activeToolCalls.start(envelope, turnId);
    const { submits, does } = factsOf(toolName);
    if (submits) markPlanSubmission(envelope);
    const start = activeToolCalls.find(sessionId, toolCallId);
    // A call that leaves everything as it is need not be remembered.
    if (!start || does === 'reads') return;
    holdBack(sessionId, unfinished(toolCallId, start)(), turnId);
  }

  /**
   * Notes what a call has last shown of its work. The outbox has to know a delegation by its id,
   * without which nobody could let it go on.
   */
  function followToolCall(
    envelope: AgentEventEnvelope,
    { toolCallId, partialResult }: EventOf<'tool_update'>,
  ): void {
    const { sessionId } = envelope;
    const start = activeToolCalls.find(sessionId, toolCallId);
    const shown = record(record(partialResult)?.details);
    if (!start || !shown) return;
    const row = unfinished(toolCallId, start, shown);
    if (shown.delegationId) holdBack(sessionId, row(), start.turnId);
  }

  function endToolCall(
    envelope: AgentEventEnvelope,
    event: EventOf<'tool_end'>,
  ): TranscriptMessage {
    const { sessionId, ts } = envelope;
    const start = activeToolCalls.find(sessionId, event.toolCallId);
    activeToolCalls.end(sessionId, event.toolCallId);
    unfinishedCalls.delete(event.toolCallId);
    const row = endedToolRow(event, ts, start);
    // A call belongs to the turn that made it, also when it ends in the next one.
    const turnId = start?.turnId ?? turnOf(envelope);
    store(sessionId, row, turnId, 'tool message persistence enqueue failed');
    return row;
  }

  async function endTurn(
    { sessionId, turnId = '' }: AgentEventEnvelope,
    status: TurnStatus,
    errorCode?: string,
  ): Promise<void> {
    const executionId = plans.executions.ofTurn(turnId);
    const outcome = status === 'completed' ? status : 'interrupted';
    // Host-core may be lost before it has heard of the turn. The plan is carried out all the same.
    if (executionId) plans.executions.settle(executionId, { status: outcome, errorCode });
    await plans.finishTurn(sessionId, status, errorCode, { turnId });
    if (executionId) {
      await plans.executions.finishApprovedExecution(executionId, outcome, errorCode);
    }
  }

  function persist(envelope: AgentEventEnvelope): void {
    const { sessionId, event, parentToolCallId } = envelope;
    const isMainAgent = !parentToolCallId;
    switch (event.type) {
      case 'planning_state':
        if (event.state === 'awaiting_approval') markPlanSubmission(envelope);
        break;
      case 'message_start':
        if (event.message.role === 'assistant' && isMainAgent) {
          streaming.set(sessionId, event.message);
        }
        break;
      case 'message_update':
        if (event.message.role === 'assistant' && isMainAgent) followReply(envelope, event);
        break;
      case 'message_end':
        if (event.message.role === 'assistant') {
          // Subagents also tell their sum with the end of a step, which a crash can prevent.
          coordination.addActiveTurnUsage(sessionId, event.message.usage);
          if (isMainAgent) endReply(envelope, event.message);
          storeReply(envelope, event.message);
        } else if (event.message.role === 'tool') {
          const row = subagentTagged(event.message, envelope);
          store(sessionId, row, turnOf(envelope), 'tool snapshot persistence enqueue failed');
        } else if (isMainAgent) {
          storeSteering(envelope, event);
        }
        break;
      case 'tool_start':
        startToolCall(envelope, event);
        break;
      case 'tool_update':
        followToolCall(envelope, event);
        break;
      case 'error': {
        const { code, message, retriable, details } = event.error;
        const data = { message, retriable, details };
        const isStopped = code === 'TURN_ABORTED';
        const text = isStopped ? 'agent turn stopped' : 'agent turn failed';
        logger.app('session', isStopped ? 'info' : 'error', text, { sessionId, code, data });
        if (coordination.isStaleTerminalEvent(envelope)) break;
        void endTurn(envelope, isStopped ? 'aborted' : 'error', code);
        break;
      }
      case 'agent_end':
        if (coordination.isStaleTerminalEvent(envelope)) break;
        void endTurn(envelope, 'completed');
        void archiveBranch(sessionId);
        break;
    }
  }

  return {
    persistAgentEvent(envelope: AgentEventEnvelope): TranscriptMessage | undefined {
      if (envelope.event.type === 'tool_end') return endToolCall(envelope, envelope.event);
      persist(envelope);
      return undefined;
    },

    replyUnderWay: (sessionId: string) => streaming.get(sessionId),

    stored: () => persistenceOutbox.flush(backends.getHost),

    keepLastWords(): void {
      const failure = 'last words persistence enqueue failed';
      const keep = (sessionId: string, message: TranscriptMessage, turnId: string | undefined) => {
        store(sessionId, message, turnId, failure);
        const { parentToolCallId, agentName } = message;
        const origin = {
          sessionId,
          turnId,
          ...(parentToolCallId && { parentToolCallId, agentName }),
        };
        const event = { type: 'message_end', message } as const;
        options.emitAgentEvent({ ...origin, ts: Date.now(), event });
      };
      for (const [sessionId, message] of streaming) {
        const cut: TranscriptMessage = { ...message, status: 'aborted' };
        if (!leavesNothing(cut)) keep(sessionId, cut, activeTurns.get(sessionId));
      }
      const held = persistenceOutbox.held();
      const calls = held.filter(({ message }) => message.role === 'tool');
      const said = held.filter(({ message }) => message.role !== 'tool');
      for (const { sessionId, message, turnId } of [...calls, ...said]) {
        keep(sessionId, unfinishedCalls.get(message.id)?.(Date.now()) ?? message, turnId);
      }
      unfinishedCalls.clear();
      streaming.clear();
      steeringReplies.clear();
    },
  };
}
