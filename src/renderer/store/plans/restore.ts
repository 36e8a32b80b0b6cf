/*
 * Asks the host for a session's plans and writes the outcome into the store. A generation number
 * taken before the request decides whether the answer still counts; then state, kind and proposal
 * are worked out from the answer, the stored checkpoint and the session's mode. A proposal that
 * waits also has its document opened.
 */
import { api } from '#renderer/foundation';
import { proposalKindForMode } from '#shared/chat';
import {
  isPendingProposal,
  isPlanExecutionActive,
  latestProposalOf,
  settleStaleProposal,
} from '../rules/proposals.ts';
import { withRunning } from '../rules/running.ts';
import { findSession } from '../rules/session-rows.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';
import { openPlanArtifact, withPlanning, withPlanningMode } from './plan-state.ts';

/** 'pending' when the session's latest proposal waits for an answer. */
export type PlanRestore = (sessionId: string) => Promise<'pending' | 'terminal' | 'unavailable'>;

/** Reads where a session's planning stands. What events tell meanwhile counts more. */
export function createPlanRestore(store: StoreAccess, runtime: SessionRuntime): PlanRestore {
  return async (sessionId) => {
    if (!sessionId) return 'unavailable';
    const generation = runtime.nextPlanSyncGeneration(sessionId);
    // A failed request becomes undefined and so ends as 'unavailable' instead of rejecting.
    const answer = await api.pendingPlans(sessionId).catch(() => undefined);
    if (!answer || runtime.planSyncGeneration(sessionId) !== generation) return 'unavailable';

    const now = store.get();
    const checkpoint = now.planCheckpoints[sessionId];
    const wasPending = isPendingProposal(checkpoint);
    const latest = latestProposalOf(answer.plans, sessionId);
    const modeKind = proposalKindForMode(findSession(now, sessionId)?.mode ?? 'agent');
    // The host's own state wins. Without one, a pending proposal means approval is awaited, and
    // otherwise the session's mode decides.
    const planningState =
      answer.state ??
      (isPendingProposal(latest) ? 'awaiting_approval' : modeKind ? 'planning' : 'inactive');
    const kind = answer.kind ?? latest?.kind ?? modeKind ?? undefined;
    // With no plan in the answer, a pending checkpoint survives only while approval is still
    // awaited; otherwise it is settled.
    const proposal =
      latest ??
      (wasPending && planningState === 'awaiting_approval'
        ? checkpoint
        : settleStaleProposal(checkpoint, planningState, Date.now()));
    const isPending = planningState === 'awaiting_approval' && isPendingProposal(proposal);
    const isExecuting = isPlanExecutionActive(proposal);

    store.set((state) => ({
      ...withPlanning(state, sessionId, planningState, proposal),
      ...withPlanningMode(state, sessionId, planningState, kind),
      ...((isPending || isExecuting || wasPending) && withRunning(state, sessionId, isExecuting)),
    }));
    // 'terminal' covers whatever awaits no answer, so also a session that is executing or still
    // planning.
    if (!proposal || !isPending) return 'terminal';
    openPlanArtifact(proposal, store.get());
    return 'pending';
  };
}
