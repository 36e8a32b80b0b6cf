import { inTime } from '#main/core';
import type { AgentAbortRequest } from '#shared/chat';
import { type ChatCommandOptions, sessionOf } from './command-options.ts';

/** An agent that says nothing for so long after it was told to stop is ended. */
const STOP_MS = 2000;

export interface TurnAbortOptions extends ChatCommandOptions {
  /** Ends the session's running tools of plugins and of the user's MCP servers. */
  cancelSessionTools(sessionId: string, reason: string): void;
  /** Closes what agent extensions ask the user in the session. */
  agentExtensions: { cancelPrompts(sessionId: string): void };
}

export interface TurnAbort {
  /**
   * Ends at once whatever runs in the session. The turn is over in any case when this is done, also
   * when it fails because the agent could not be told.
   */
  abortRunningTurn(request: AgentAbortRequest, reason: string): Promise<{ aborted: boolean }>;
  /** A turn that is named is ended only while it runs, and not while another one begins. */
  abortSession(request: AgentAbortRequest): Promise<{ ok?: boolean; aborted?: boolean }>;
}

export function createTurnAbort(options: TurnAbortOptions): TurnAbort {
  const { getAgentHostBridge, coordination, plans, logger } = options;
  const { sidecar } = options.backends;

  /** Tells the agent to stop. One that hangs is started anew, which ends its turns as well. */
  async function stopAgent(request: AgentAbortRequest): Promise<{ aborted: boolean }> {
    const agent = sidecar();
    const toldAt = performance.now();
    const answer = agent.call('agent.abort', request);
    const isTold = answer.then(
      () => true,
      () => true,
    );
    if ((await inTime(isTold, STOP_MS)) || agent.lastHeardAt() > toldAt) return answer;
    logger.app('runtime', 'error', 'the agent does not stop; restarting it', { ...request });
    agent.killForRestart();
    await isTold;
    return { aborted: true };
  }

  async function abortRunningTurn(request: AgentAbortRequest, reason: string) {
    const { sessionId } = request;
    const turnId = coordination.activeTurns.get(sessionId);
    const execution = plans.executions.unfinished().find((plan) => plan.sessionId === sessionId);
    if (turnId) {
      getAgentHostBridge().markAborting(sessionId);
      coordination.lockAbortReason(sessionId, turnId);
    }
    options.agentExtensions.cancelPrompts(sessionId);
    options.cancelSessionTools(sessionId, reason);
    try {
      return await stopAgent(request);
    } finally {
      if (turnId) await plans.finishTurn(sessionId, 'aborted', 'TURN_ABORTED', { turnId });
      if (execution) await plans.executions.interrupt(execution.id);
    }
  }

  function abort(request: AgentAbortRequest) {
    logger.app('session', 'info', 'prompt aborted', { sessionId: request.sessionId });
    return abortRunningTurn(request, 'Session turn was aborted');
  }

  return {
    abortRunningTurn,

    async abortSession(request: AgentAbortRequest): Promise<{ ok?: boolean; aborted?: boolean }> {
      const sessionId = sessionOf(request);
      const { turnId } = request;
      if (!turnId) {
        coordination.noteStop(sessionId);
        return await abort({ sessionId });
      }
      const release = await coordination.acquireSessionOperation(sessionId);
      try {
        if (!coordination.isActiveTurn(sessionId, turnId)) return { ok: false, aborted: false };
        return await abort({ sessionId, turnId });
      } finally {
        release();
      }
    },
  };
}
