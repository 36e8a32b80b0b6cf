import { askAgain } from '#main/core';
import type { PersistenceOutbox } from '#main/outbox';
import type { resolveSessionMessageInput } from '#main/turn-queue';
import type {
  AgentEventEnvelope,
  AgentPromptRequest,
  AgentPromptResult,
  TranscriptMessage,
} from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { AppendMessageRequest, CutPoint } from '#shared/host';
import { trimmed } from '#shared/values';
import { untilAborted } from '#shared/waiting';
import { appendPromptFallbackPaths, preparePromptAttachments } from '../attachments/prepare.ts';
import type { AgentRuntimeLaunch, ResolveAgentRuntimeLaunch } from '../ports.ts';
import { turnStopped } from '../turns/arriving-prompts.ts';
import type { TurnAbort } from './abort.ts';
import {
  type AssertCurrentAccount,
  type ChatCommandOptions,
  sessionOf,
} from './command-options.ts';
import { createPromptExpansion, type PromptExpansionOptions } from './expansion.ts';
import { isSamePrompt, userMessage } from './user-message.ts';

export interface PromptCommandOptions extends ChatCommandOptions, PromptExpansionOptions {
  dataDir: string;
  persistenceOutbox: Pick<PersistenceOutbox, 'flush'>;
  resolveAgentRuntimeLaunch: ResolveAgentRuntimeLaunch;
  resolveSessionMessageInput: typeof resolveSessionMessageInput;
  /** Execution reporting follows the turn from now on. */
  bindReportingTurn(sessionId: string, turnId: string): void;
  emitAgentEvent(envelope: AgentEventEnvelope): void;
}

/**
 * The place where a regenerated prompt cuts the transcript; nothing for one that follows its end.
 */
function cutPointOf({
  truncateFromMessageId,
  truncateBefore,
}: AgentPromptRequest): CutPoint | undefined {
  const fromMessageId = trimmed(truncateFromMessageId);
  if (fromMessageId) return { fromMessageId };
  return Number.isFinite(truncateBefore) && Number(truncateBefore) >= 0
    ? { truncateBefore: Math.trunc(Number(truncateBefore)) }
    : undefined;
}

interface LatestTurn {
  turnId: string;
  /** Whether the prompt came from the queue or from another session. */
  wasDelivered: boolean;
}

/** Makes of a prompt a durable turn, a stored message of the user, and a running agent. */
export function createPromptCommand(options: PromptCommandOptions, turns: TurnAbort) {
  const { dataDir, coordination, plans, logger, backends, persistenceOutbox } = options;
  const { host, sidecar } = backends;
  const expandPrompt = createPromptExpansion(options);
  /** The latest turn of each session that took no other's place. */
  const latestTurns = new Map<string, LatestTurn>();

  const readSession = async (id: string) => {
    const { session } = await host().call('session.get', {
      id,
      messageLimit: 1,
      contentLimit: 65_536,
    });
    return session;
  };

  async function beginTurn(
    sessionId: string,
    { providerId, modelId }: AgentRuntimeLaunch,
    sessionMessageId: string | undefined,
  ): Promise<string> {
    const turn = { sessionId, providerId, modelId, ...(sessionMessageId && { sessionMessageId }) };
    const turnId = trimmed((await host().call('session.beginTurn', turn)).turnId);
    if (!turnId) throw new Error('session.beginTurn returned no turn');
    coordination.beginTurn(sessionId, turnId);
    options.bindReportingTurn(sessionId, turnId);
    return turnId;
  }

  /** Puts a prompt in the place of an old one and its answer, also in the agent's memory. */
  async function replacePrompt(request: AppendMessageRequest, inPlaceOf: CutPoint) {
    const { sessionId } = request;
    try {
      const { message } = await host().call('session.appendMessage', { ...request, inPlaceOf });
      // Without the agent the new prompt still has to take the place of the old one.
      await backends
        .getSidecar()
        ?.call('agent.disposeSession', { sessionId })
        .catch(() => {});
      return message ?? request.message;
    } catch (error) {
      const message = 'truncate regenerate transcript failed';
      logger.app('persistence', 'warn', message, { sessionId, data: messageOf(error) });
      throw error;
    }
  }

  /** A prompt that was stored when the agent had no time for it comes again. */
  async function isStored({ sessionId: id, message }: AppendMessageRequest): Promise<boolean> {
    const request = { id, messageAround: message.id, messageLimit: 1 };
    const { session } = await host().call('session.get', request);
    return session?.messages.some((stored) => isSamePrompt(stored, message)) === true;
  }

  async function storePrompt(request: AppendMessageRequest, inPlaceOf: CutPoint | undefined) {
    if (inPlaceOf) return replacePrompt(request, inPlaceOf);
    try {
      await host().call('session.appendMessage', request);
    } catch (error) {
      if (!(await isStored(request))) throw error;
      await host().call('session.appendMessage', { ...request, replace: true });
    }
    return request.message;
  }

  /**
   * `stop` tells of a stop that came while the turn was yet to begin, `latestBefore` what the
   * session had in `latestTurns` when the user asked.
   */
  async function promptSession(
    request: AgentPromptRequest,
    assertCurrentAccount: AssertCurrentAccount,
    stop: AbortSignal,
    latestBefore: LatestTurn | undefined,
  ): Promise<AgentPromptResult> {
    const { sessionId, permissionMode, attachments = [] } = request;
    /** The agent must not run a turn that has ended already: nobody could see its end or stop it. */
    const assertWanted = (turnId?: string) => {
      stop.throwIfAborted();
      if (turnId && !coordination.isTurnDispatchable(sessionId, turnId)) throw turnStopped();
    };
    const { delivery, settings, session } = await askAgain(backends, async () => ({
      delivery: await options.resolveSessionMessageInput(host(), request),
      settings: await host().call('settings.get'),
      session: await readSession(sessionId),
    }));
    if (!session) throw new CodedError('NOT_FOUND', 'Session not found');
    assertCurrentAccount();
    // The user's servers may take their time to start.
    const launch = await untilAborted(
      options.resolveAgentRuntimeLaunch(sessionId, session, settings),
      stop,
    );
    const { projectPath, sidecarParams, providerId, modelId } = launch;

    assertWanted();
    const busy = () => new CodedError('AGENT_BUSY', 'the session already runs a turn');
    const cut = cutPointOf(request);
    if (cut) {
      // The user has seen a session at rest, and does not mean a prompt that has come since.
      const latest = latestTurns.get(sessionId);
      const isUnseen = latest?.wasDelivered && coordination.isActiveTurn(sessionId, latest.turnId);
      if (isUnseen || latest !== latestBefore) throw busy();
      await turns.abortRunningTurn({ sessionId }, 'Session turn was replaced').catch(() => {});
    }
    await plans.tellMissedEnds(sessionId);
    // A host-core that was started anew in the middle of a turn takes the session for free.
    if (coordination.isTurnDispatchable(sessionId, coordination.activeTurns.get(sessionId))) {
      throw busy();
    }
    const turnId = await beginTurn(sessionId, launch, delivery?.origin.messageId);
    const { queuedId, mayHaveWaited } = request;
    const wasDelivered = Boolean(queuedId || mayHaveWaited || delivery);
    if (!cut) latestTurns.set(sessionId, { turnId, wasDelivered });
    try {
      const { content, ...typed } = delivery
        ? { content: delivery.content }
        : await expandPrompt(sessionId, request.content, projectPath);
      const places = { dataDir, sessionId, projectPath: trimmed(session.projectPath) };
      const { supportsVision } = sidecarParams.provider;
      const prepared = await preparePromptAttachments(places, attachments, supportsVision);

      // The last words of the turn before this one may still be on their way.
      await persistenceOutbox.flush(backends.getHost);
      // What another session has sent stands in no field. It is kept, for the agent to read later.
      if (!delivery) assertWanted(turnId);
      backends.getSidecar()?.setProjectInstructionRoot(sessionId, projectPath);

      const given: TranscriptMessage = {
        ...userMessage(content, request.messageId, cut ? [] : session.messages, prepared),
        ...typed,
        ...(delivery && { sessionMessage: delivery.origin }),
        ...(sidecarParams.mode !== 'agent' && { planning: sidecarParams.mode }),
        ...(request.interrupts && { interrupts: true }),
      };
      const message = await storePrompt({ sessionId, message: given, turnId, queuedId }, cut);
      for (const type of ['message_start', 'message_end'] as const) {
        options.emitAgentEvent({ sessionId, ts: Date.now(), event: { type, message } });
      }

      assertCurrentAccount();
      assertWanted(turnId);
      const result = await sidecar().call('agent.prompt', {
        ...sidecarParams,
        turnId,
        content: appendPromptFallbackPaths(content, prepared),
        ...(delivery && { sessionMessage: delivery.origin }),
        attachments: prepared.flatMap(({ inlineImage }) => inlineImage ?? []),
        userMessageId: message.id,
        ...(message.interrupts && { interrupts: true }),
        ...(permissionMode !== undefined && { permissionMode }),
      });
      const data = { providerId, modelId };
      logger.app('session', 'info', 'prompt accepted', { sessionId, turnId: result.turnId, data });
      return result;
    } catch (error) {
      const code = stableCode(error);
      const status = code === 'TURN_ABORTED' ? 'aborted' : 'error';
      await plans.finishTurn(sessionId, status, code, { turnId });
      throw error;
    }
  }

  return async function prompt(
    given: AgentPromptRequest,
    assertCurrentAccount: AssertCurrentAccount,
  ): Promise<AgentPromptResult> {
    const sessionId = sessionOf(given);
    sidecar();
    host();
    // A stop is meant for what the user sees at work, not for the next prompt of the queue.
    const stop = AbortSignal.any([
      ...(given.queuedId ? [] : [coordination.watchForStop(sessionId)]),
      ...[coordination.arrivingPrompts.stopOf(given.messageId) ?? []].flat(),
    ]);
    const latestBefore = latestTurns.get(sessionId);
    const release = await coordination.acquireSessionOperation(sessionId);
    try {
      assertCurrentAccount();
      const request = { ...given, sessionId };
      return await promptSession(request, assertCurrentAccount, stop, latestBefore);
    } finally {
      release();
    }
  };
}
