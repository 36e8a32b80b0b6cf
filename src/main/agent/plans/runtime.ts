import type { MainEvents, SidecarClient } from '#main/core';
import type { PlanExecution } from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { trimmed } from '#shared/values';
import { untilAborted } from '#shared/waiting';
import type { ResolveAgentRuntimeLaunch } from '../ports.ts';
import {
  createTurnFinishing,
  type FinishTurn,
  type TurnFinishingOptions,
} from '../turns/finish.ts';
import { planExecutionFromUnknown } from './execution-record.ts';
import { ApprovedExecutions, PLAN_EXECUTION_INTERRUPTED } from './executions.ts';

/** The time until host-core is told again what it could not write. */
const RETRY_MS = 2000;

export interface PlanRuntimeOptions extends TurnFinishingOptions {
  events: Pick<MainEvents, 'agent' | 'notifications' | 'turns'>;
  resolveAgentRuntimeLaunch: ResolveAgentRuntimeLaunch;
  /** Ends the turns of a crashed application, if that failed when this one started. */
  recoverMissedReplies(): Promise<void>;
}

/** Ends turns, and carries out the plans and goals that the user has approved. */
export interface PlanRuntime {
  /** Ends a turn once, whatever ended it. */
  finishTurn: FinishTurn;
  /**
   * For host-core, a turn runs and keeps its session until the end is told. Fails when that of the
   * given session can't be written, as on a full disk.
   */
  tellMissedEnds(sessionId?: string): Promise<void>;
  /** The approved plans that this process has taken over. */
  executions: ApprovedExecutions;
  /**
   * Carries out an execution that host-core has queued, as soon as the session is free: the turn
   * that submitted the plan may still be at its end. Never fails. Without one of the back ends the
   * execution stays in host-core's queue for the next drain.
   */
  dispatchApprovedPlan(value: unknown): Promise<void>;
  /** The same for the proposal that the execution comes from. */
  dispatchExecutionForProposal(proposalId: string): Promise<void>;
  /**
   * Tells host-core of the ends that it missed while it was away, then carries out what it has
   * queued. One drain runs at a time. Fails when the queue cannot be read.
   */
  drainApprovedPlanExecutions(): Promise<void>;
}

export function createPlanRuntime(options: PlanRuntimeOptions): PlanRuntime {
  const { backends, coordination, logger, resolveAgentRuntimeLaunch } = options;
  const turns = createTurnFinishing(options, tellAgainSoon);
  const { finishTurn } = turns;
  const executions = new ApprovedExecutions(options);
  let approvedExecutionDrain: Promise<void> | undefined;
  let isToldSoon = false;

  async function openTurn(host: HostClient, { id, sessionId }: PlanExecution, stop: AbortSignal) {
    const [settings, { session }] = await Promise.all([
      host.call('settings.get'),
      host.call('session.get', { id: sessionId, messageLimit: 1 }),
    ]);
    if (!session) throw new CodedError('NOT_FOUND', 'Session not found');
    const { providerId, modelId, projectPath, sidecarParams } = await untilAborted(
      resolveAgentRuntimeLaunch(sessionId, session, settings, { mode: 'agent' }),
      stop,
    );
    const begun = await host.call('session.beginTurn', { sessionId, providerId, modelId });
    const turnId = trimmed(begun.turnId);
    if (!turnId) throw new Error('execution turn was not created');
    coordination.beginTurn(sessionId, turnId);
    executions.begin(id, turnId);
    return { turnId, projectPath, sidecarParams };
  }

  /** Takes the execution over, opens a turn for it, and hands both to the agent. */
  async function carryOut(host: HostClient, sidecar: SidecarClient, queued: PlanExecution) {
    const { id: executionId, sessionId } = queued;
    const stop = coordination.watchForStop(sessionId);
    let turnId: string | undefined;
    try {
      const answer = await host.call('plans.claimExecution', { executionId });
      const claimed = planExecutionFromUnknown(answer.execution) ?? queued;
      if (claimed.state === 'interrupted' || claimed.state === 'completed') return;
      const execution: PlanExecution = { ...claimed, state: 'running' };
      executions.claim(execution);

      const turn = await openTurn(host, execution, stop);
      turnId = turn.turnId;
      stop.throwIfAborted();
      sidecar.setProjectInstructionRoot(sessionId, turn.projectPath);
      const { accepted } = await sidecar.call('agent.executeApprovedPlan', {
        ...turn.sidecarParams,
        mode: 'agent',
        turnId,
        execution,
      });
      if (accepted !== true) throw new Error('approved plan execution was not accepted');
      const data = { executionId, turnId };
      logger.app('runtime', 'info', 'approved plan execution started', { sessionId, data });
    } catch (error) {
      const code = stableCode(error) ?? PLAN_EXECUTION_INTERRUPTED;
      const status = code === 'TURN_ABORTED' ? 'aborted' : 'error';
      if (status === 'error') {
        // No agent runs that could tell what has become of the approved plan.
        const failure = { code, message: messageOf(error), retriable: true };
        const event = { type: 'error', error: failure } as const;
        const envelope = { sessionId, turnId, ts: Date.now(), event };
        if (turnId) options.emitAgentEvent(envelope);
        else options.events.agent.emit({ envelope, origin: 'desktop' });
      }
      if (turnId) await finishTurn(sessionId, status, code, { turnId });
      await executions.interrupt(executionId, code);
      const data = { executionId, error: messageOf(error) };
      logger.app('runtime', 'warn', 'approved plan execution failed to start', { sessionId, data });
    }
  }

  async function dispatchApprovedPlan(value: unknown): Promise<void> {
    const execution = planExecutionFromUnknown(value);
    if (!execution) {
      logger.app('runtime', 'warn', 'approved plan execution descriptor was invalid');
      return;
    }
    const { id, sessionId, state } = execution;
    const release = await coordination.acquireSessionOperation(sessionId);
    try {
      const host = backends.getHost();
      const sidecar = backends.getSidecar();
      if (state !== 'queued' || executions.isClaimed(id) || options.isQuitting()) return;
      if (!host || !sidecar) return;
      const running = coordination.activeTurns.get(sessionId);
      if (!running) return await carryOut(host, sidecar, execution);
      // Waiting here would keep the user from ending the turn: that takes the session, too.
      coordination.waitForTurnSettlement(sessionId, running, () => {
        void dispatchApprovedPlan(execution);
      });
    } finally {
      release();
    }
  }

  async function tellMissedEnds(sessionId?: string): Promise<void> {
    await options.recoverMissedReplies();
    await turns.tellMissedEnds();
    await executions.tellMissedEnds();
    if (sessionId) turns.assertWritten(sessionId);
  }

  /** Nothing tells when a full disk has room again. Until then, the session rests. */
  function tellAgainSoon(): void {
    if (isToldSoon || options.isQuitting()) return;
    isToldSoon = true;
    setTimeout(async () => {
      isToldSoon = false;
      await tellMissedEnds();
      if (!isToldSoon) options.getAgentHostBridge().agentHost.retry();
    }, RETRY_MS).unref();
  }

  async function drain(): Promise<void> {
    await tellMissedEnds();
    const host = backends.getHost();
    if (!host || !backends.getSidecar()) return;
    const { executions: queued } = await host.call('plans.queuedExecutions');
    for (const execution of queued) await dispatchApprovedPlan(execution);
  }

  return {
    finishTurn,
    tellMissedEnds,
    executions,
    dispatchApprovedPlan,

    async dispatchExecutionForProposal(proposalId: string): Promise<void> {
      try {
        const answer = await backends.getHost()?.call('plans.queuedExecutions');
        const execution = answer?.executions.find((queued) => queued.proposalId === proposalId);
        if (execution) await dispatchApprovedPlan(execution);
      } catch (error) {
        const data = messageOf(error);
        logger.app('runtime', 'warn', 'approved plan lookup after resolution failed', { data });
      }
    },

    drainApprovedPlanExecutions(): Promise<void> {
      approvedExecutionDrain ??= drain().finally(() => {
        approvedExecutionDrain = undefined;
      });
      return approvedExecutionDrain;
    },
  };
}
