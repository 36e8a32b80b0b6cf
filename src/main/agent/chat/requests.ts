import { type Backends, type IpcRegistrar, type MainWindowState, untilBack } from '#main/core';
import type {
  AgentAbortRequest,
  AgentPromptRequest,
  AskToolRequest,
  QueuePushRequest,
} from '#shared/chat';
import { CodedError } from '#shared/errors';
import { isNativeSession } from '#shared/sessions';
import { trimmed } from '#shared/values';
import type { AgentHostBridge } from '../ports.ts';
import type { SessionCoordination } from '../turns/coordination.ts';
import type { ChatCommands } from './chat-commands.ts';
import { type AssertCurrentAccount, refuseNativeSession, sessionOf } from './command-options.ts';

export interface AgentIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  backends: Backends;
  state: Pick<MainWindowState, 'notificationViewingSessionId'>;
  chat: ChatCommands;
  /** The prompts that wait. */
  queue: AgentHostBridge['queue'];
  agentHost: {
    /** The questions that wait. */
    openQuestions(sessionId: string): AskToolRequest[];
    leaveToUser(sessionId: string, stop: AgentAbortRequest): void;
  };
  assertChatAccount(): Promise<AssertCurrentAccount>;
  arrivingPrompts: SessionCoordination['arrivingPrompts'];
}

/** Registers the requests of the chat. */
export function registerAgentIpc(options: AgentIpcOptions): void {
  const { registrar, backends, state, chat, queue, arrivingPrompts } = options;

  /** Takes a prompt that can be asked after, and stopped, from now on. */
  const following =
    <Request extends { messageId?: string }, Result>(take: (request: Request) => Promise<Result>) =>
    (request: Request) =>
      arrivingPrompts.follow(trimmed(request?.messageId), () => take(request));

  /** The user's Stop, wherever they are: the session is left to them before its turn has ended. */
  const stopping =
    <Request extends AgentAbortRequest, Result>(stop: (request: Request) => Promise<Result>) =>
    (request: Request) => {
      options.agentHost.leaveToUser(sessionOf(request), request);
      return stop(request);
    };

  /** What is being taken out of a queue or transcript may be found there for a while. */
  const removals = new Set<Promise<unknown>>();
  const removing =
    <Request, Result>(remove: (request: Request) => Promise<Result>) =>
    async (request: Request) => {
      const removal = remove(request);
      removals.add(removal);
      try {
        return await removal;
      } finally {
        removals.delete(removal);
      }
    };

  async function prompt(request: AgentPromptRequest) {
    const sessionId = sessionOf(request);
    if (typeof request.content !== 'string') {
      throw new CodedError('INVALID_ARGUMENT', 'content required');
    }
    // What the user looks at is noted at once: they may be elsewhere when the turn begins. A prompt that
    // was queued, or that a plugin sends, says nothing of it.
    const { viewingSessionId, ...prompt } = request;
    if (viewingSessionId !== undefined) {
      const isViewed = trimmed(viewingSessionId) === sessionId;
      state.notificationViewingSessionId = isViewed ? sessionId : null;
    }
    await untilBack(backends);
    // Conditions that stop every prompt are checked first, before this one has to wait.
    const assertCurrentAccount = await options.assertChatAccount();
    backends.sidecar();
    if (isNativeSession(sessionId)) {
      throw new CodedError(
        'PLATFORM_PROVIDER_REQUIRED',
        'Native Wexa history is read-only in the platform edition. Start a desktop chat with a Tessary model.',
      );
    }
    backends.host();
    assertCurrentAccount();
    return queue.prompt({ ...prompt, sessionId });
  }

  async function push(request: QueuePushRequest) {
    await untilBack(backends);
    const assertCurrentAccount = await options.assertChatAccount();
    const sessionId = sessionOf(request);
    refuseNativeSession(sessionId);
    assertCurrentAccount();
    return queue.push({ ...request, sessionId });
  }

  registrar.handle('agentPrompt', following(prompt));
  registrar.handle('agentSteer', following(chat.steer));
  registrar.handle('agentQueuePush', following(push));
  registrar.handle('agentTakeBack', removing(stopping(chat.takeBack)));
  registrar.handle('agentFindPrompt', async (request) => {
    await Promise.allSettled(removals);
    return chat.findPrompt(request);
  });
  registrar.handle('agentCompact', chat.compact);
  registrar.handle('agentAbort', stopping(chat.abort));
  registrar.handle('agentStop', chat.stop);
  registrar.handle('agentGetStatus', async (sessionId) => {
    const [{ status }, permissions] = await Promise.all([
      backends.sidecar().call('agent.getStatus', { sessionId }),
      backends
        .getHost()
        ?.call('permissions.pending', { sessionId })
        .catch(() => undefined),
    ]);
    // The agent knows of its own questions, host-core of the tools that wait for permission.
    const { requests = [] } = permissions ?? {};
    const pendingToolConfirmations = status.pendingToolConfirmations + requests.length;
    return {
      status: { ...status, pendingToolConfirmations },
      waiting: { permissions: requests, questions: options.agentHost.openQuestions(sessionId) },
    };
  });

  registrar.handle('agentQueueList', (request) => {
    const sessionId = sessionOf(request);
    refuseNativeSession(sessionId);
    return { entries: queue.list(sessionId) };
  });
  const removeQueued = async ({ turnId }: { turnId: string }) => {
    await queue.remove(turnId);
    return { ok: true };
  };
  registrar.handle('agentQueueRemove', removing(removeQueued));
  registrar.handle('agentQueuePrioritize', async ({ turnId }) => {
    await queue.prioritize(turnId);
    return { ok: true };
  });
  registrar.handle('agentQueueReorder', ({ turnId, direction }) => {
    if (direction !== 'up' && direction !== 'down') {
      throw new Error(`unknown queue reorder direction: ${direction}`);
    }
    return queue.reorder(turnId, direction);
  });

  registrar.handle('toolResolvePermission', chat.resolvePermission);
  registrar.handle('askToolResolve', chat.resolveQuestion);
  registrar.handle('plansPending', chat.pendingPlans);
  registrar.handle('plansResolve', chat.resolvePlan);
}
