import type { ChatCommands } from '#main/agent';
import type { Backends } from '#main/core';
import {
  type AgentEventEnvelope,
  type AgentPromptRequest,
  type AgentPromptResult,
  isGlobalPermissionMode,
  type QueuePushRequest,
  type QueueSummary,
  type SessionRecord,
} from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import {
  type RacpDecision,
  RacpError,
  type RacpPrincipal,
  type RacpRemoteError,
  type RacpTurnEnd,
} from '#shared/racp';
import { AgentHost } from '../engine/agent-host.ts';
import type { QueueEntry } from '../engine/ports.ts';
import { createApprovalsPort } from './approvals-port.ts';
import { createHostQueueStore, createHostSessionPort, requireHost } from './host-records.ts';
import { createRuntimePort } from './runtime-port.ts';

export interface AgentHostBridgeOptions {
  /** Runs the turns. */
  chat: ChatCommands;
  backends: Backends;
  /**
   * Whether a turn runs or ends in the session, somebody changes it just now, or no agent is there
   * to run one. The queue waits as long, so kick the engine when that changes.
   */
  isSessionBusy?(sessionId: string): boolean;
  /** Whether the user has put the session away: then nothing begins there by itself. */
  isArchived?(session: Pick<SessionRecord, 'id' | 'projectPath'>): boolean;
  /** Gets the session's whole queue, in the order of delivery, after each change. */
  onQueueChange?(change: { sessionId: string; entries: QueueSummary[] }): void;
  /** The user has removed what another session has sent, which may wait to hear of it. */
  onMessageRemoved?(): void;
  /** A queued prompt could not start. Nobody waits for an answer, so the user has to be told. */
  onStartFailed?(failure: { sessionId: string; code?: string; message: string }): void;
  log(level: 'warn', message: string, data: unknown): void;
}

/** The user of this desktop. */
export const DESKTOP_PRINCIPAL: RacpPrincipal = {
  subject: 'desktop',
  roles: ['owner'],
  pairedDevice: true,
};

function toQueueSummary({ turn, ...entry }: QueueEntry): QueueSummary {
  return {
    id: turn.id,
    sessionId: turn.sessionId,
    ...entry,
    position: turn.queuePosition ?? 0,
    createdAt: turn.startedAt ?? new Date().toISOString(),
  };
}

const replacesOthers = ({ truncateFromMessageId, truncateBefore }: AgentPromptRequest) =>
  truncateFromMessageId !== undefined || truncateBefore !== undefined;

/** Runs a step of the engine whose failure the window is to see with its code. */
async function forIpc<Result>(operation: () => Promise<Result>): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    if (!(error instanceof RacpError)) throw error;
    throw new CodedError(error.code, error.message, error.details);
  }
}

/**
 * Ties the one turn engine to the desktop: the engine runs turns through the desktop's own chat
 * commands, and hears here what happens past it.
 */
export interface AgentHostBridge {
  /** The engine itself. */
  agentHost: AgentHost;
  /** The prompts that wait. */
  queue: {
    /** Starts a prompt, unless another one runs or is due. That decides its `admission`. */
    prompt(request: AgentPromptRequest): Promise<AgentPromptResult>;
    /** Queues a prompt, or starts it when the session is free: then its position is 0. */
    push(request: QueuePushRequest): Promise<QueueSummary>;
    /** In the order of delivery. */
    list(sessionId: string): QueueSummary[];
    /** Keeps the prompts of all sessions, as a restart does, until somebody lets them go on. */
    rest(): void;
    /** Takes a prompt out of the queue. "CONFLICT" when it has started. */
    remove(turnId: string): Promise<void>;
    /** Cancels the delivery of another session's message; false when it does not wait. */
    cancelSessionMessage(sessionId: string, messageId: string): Promise<boolean>;
    /** Sends a prompt before all that were not moved to the front. */
    prioritize(turnId: string): Promise<void>;
    /** Within those that were moved to the front, or within the others. */
    reorder(turnId: string, direction: 'up' | 'down'): Promise<{ moved: boolean }>;
  };
  /** Aborts the turn that delivers a message, by the id that host-core has for it. */
  interruptSessionMessage(sessionId: string, turnId: string): Promise<boolean>;
  /** Takes every event of an agent. Never fails. */
  ingest(envelope: AgentEventEnvelope): void;
  /** The user has answered a permission request, a plan or a goal in the window. Never fails. */
  settleApproval(
    approvalId: string,
    outcome: { decision?: RacpDecision; permissionMode?: string },
  ): void;
  /** A turn has ended, whoever ended it. Never fails. */
  endTurn(sessionId: string, turnId: string, status: RacpTurnEnd, error?: RacpRemoteError): void;
  /** The end that the session's turn comes to next is an interruption. */
  markAborting(sessionId: string): void;
}

export function createAgentHostBridge(options: AgentHostBridgeOptions): AgentHostBridge {
  const { chat, backends, isSessionBusy, log } = options;
  const abortingSessions = new Set<string>();
  const resolvingViaModule = new Set<string>();
  const sessions = createHostSessionPort(
    backends,
    (session) => options.isArchived?.(session) ?? false,
  );

  const agentHost = new AgentHost({
    runtime: createRuntimePort({
      chat,
      backends,
      sessions,
      isSessionBusy,
      abortingSessions,
      log,
    }),
    sessions,
    approvals: createApprovalsPort({ chat, backends, resolvingViaModule }),
    queueStore: createHostQueueStore(backends),
    onQueueChange: (sessionId, entries) =>
      options.onQueueChange?.({ sessionId, entries: entries.map(toQueueSummary) }),
    onStartFailed(sessionId, error) {
      const message = messageOf(error);
      log('warn', 'queued prompt could not start', { sessionId, error: message });
      const code = error instanceof RacpError ? error.code : stableCode(error);
      options.onStartFailed?.({ sessionId, code, message });
    },
  });

  const queue: AgentHostBridge['queue'] = {
    async prompt(request) {
      const { sessionId, content, messageId, attachments, permissionMode } = request;
      if (replacesOthers(request)) {
        const begin = () => chat.prompt(request);
        return forIpc(() => agentHost.replaceTurn(DESKTOP_PRINCIPAL, sessionId, begin));
      }
      const input = {
        ...(messageId !== undefined && { messageId }),
        ...(attachments && { attachments }),
      };
      try {
        const { turn } = await forIpc(() =>
          agentHost.startTurn(DESKTOP_PRINCIPAL, {
            sessionId,
            admission: 'reject_if_busy',
            input: { text: content, ...input },
            permissionMode,
            context: { requestId: `desktop-prompt-${Date.now().toString(36)}` },
          }),
        );
        return { accepted: true, turnId: agentHost.runtimeIdOf(turn.id) };
      } catch (error) {
        if (request.admission !== 'queue' || stableCode(error) !== 'AGENT_BUSY') throw error;
        const queued = await queue.push({
          sessionId,
          content,
          ...input,
          ...(permissionMode && { permissionMode }),
        });
        return { turnId: queued.id, queued };
      }
    },

    async push({
      sessionId,
      content,
      messageId,
      idempotencyKey,
      sessionMessageId,
      attachments,
      permissionMode,
    }) {
      const input = {
        ...(messageId && { messageId }),
        ...(sessionMessageId && { sessionMessageId }),
        ...(attachments && { attachments }),
      };
      const { turn } = await forIpc(() =>
        agentHost.startTurn(DESKTOP_PRINCIPAL, {
          sessionId,
          admission: 'queue',
          ...(idempotencyKey && { idempotencyKey }),
          input: { text: content, ...input },
          permissionMode,
          context: { requestId: `desktop-queue-${Date.now().toString(36)}` },
        }),
      );
      const queued = queue.list(sessionId).find(({ id }) => id === turn.id);
      const createdAt = new Date().toISOString();
      return queued ?? { id: turn.id, sessionId, content, ...input, position: 0, createdAt };
    },

    list: (sessionId) => agentHost.queueEntries(sessionId).map(toQueueSummary),

    rest: () => agentHost.rest(),

    async remove(turnId) {
      const { sessionId } = agentHost.getTurn(turnId);
      const entry = agentHost.queueEntries(sessionId).find(({ turn }) => turn.id === turnId);
      const messageId = entry?.sessionMessageId;
      const host = messageId ? requireHost(backends) : null;
      // First the turn: when it has just started, the message is being delivered after all.
      await forIpc(() => agentHost.cancelTurn(DESKTOP_PRINCIPAL, turnId));
      if (!messageId) return;
      await host?.call('session.collaboration.cancel', { sessionId, messageId });
      options.onMessageRemoved?.();
    },

    cancelSessionMessage: (sessionId, messageId) =>
      forIpc(() => agentHost.cancelSessionMessage(DESKTOP_PRINCIPAL, sessionId, messageId)),

    prioritize: (turnId) => forIpc(() => agentHost.prioritizeTurn(DESKTOP_PRINCIPAL, turnId)),

    reorder: (turnId, direction) =>
      forIpc(() => agentHost.reorderTurn(DESKTOP_PRINCIPAL, turnId, direction)),
  };

  return {
    agentHost,
    queue,

    async interruptSessionMessage(sessionId, turnId) {
      const { aborted } = await chat.abort({ sessionId, turnId });
      return aborted !== false;
    },

    ingest(envelope) {
      const { sessionId, event } = envelope;
      const interrupted = event.type === 'agent_end' && abortingSessions.has(sessionId);
      if (event.type === 'agent_end' || event.type === 'error') abortingSessions.delete(sessionId);
      try {
        agentHost.ingest(envelope, { interrupted });
      } catch (error) {
        const data = { sessionId, type: event.type, error: messageOf(error) };
        log('warn', 'agent host ingest failed', data);
      }
    },

    settleApproval(approvalId, { decision, permissionMode }) {
      // The engine answers this one itself, and settles it when the answer is given.
      if (resolvingViaModule.has(approvalId)) return;
      try {
        agentHost.settleApprovalExternally(approvalId, {
          ...(decision && { decision }),
          ...(isGlobalPermissionMode(permissionMode) && { permissionMode }),
        });
      } catch (error) {
        log('warn', 'agent host settle failed', { approvalId, error: messageOf(error) });
      }
    },

    endTurn(sessionId, turnId, status, error) {
      abortingSessions.delete(sessionId);
      try {
        agentHost.endTurn(sessionId, turnId, status, { ...(error && { error }) });
      } catch (failure) {
        const data = { sessionId, turnId, status, error: messageOf(failure) };
        log('warn', 'agent host end turn failed', data);
      }
    },

    markAborting(sessionId) {
      abortingSessions.add(sessionId);
    },
  };
}
