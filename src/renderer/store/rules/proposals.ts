import {
  normalizeProposalKind,
  type PlanningState,
  type PlanProposal,
  type ProposalKind,
  proposalKindForMode,
  type SessionMode,
} from '#shared/chat';
import type { PlanChange } from '#shared/host';

/** A step of a session's planning, from an event or host-core. An absent member stays as it was. */
export type PlanStep = Partial<Omit<PlanChange, 'state'>> &
  Partial<Pick<PlanProposal, 'title' | 'question' | 'artifact' | 'version'>> & {
    state: PlanningState;
  };

export function isPendingProposal(proposal: PlanProposal | undefined): boolean {
  return proposal?.status === 'pending';
}

/** Whether the agent carries the plan out, or is about to. */
export function isPlanExecutionActive(proposal: PlanProposal | undefined): boolean {
  return proposal?.executionState === 'queued' || proposal?.executionState === 'running';
}

const decided = (proposal: PlanProposal, action: 'approve' | 'reject'): PlanProposal => ({
  ...proposal,
  status: action === 'approve' ? 'approved' : 'rejected',
  action,
});

/** How a proposal that waited for an answer ends with the step, as far as the step tells. */
function settledBy(
  proposal: PlanProposal,
  { action, state, executionState }: PlanStep,
): PlanProposal {
  if (action) return decided(proposal, action);
  if (executionState || state === 'inactive') return decided(proposal, 'approve');
  return state === 'planning' ? { ...proposal, status: 'interrupted' } : proposal;
}

/** The session's latest proposal after a step of its planning. */
export function mergePlanChange(
  checkpoint: PlanProposal | undefined,
  change: PlanStep,
): PlanProposal | undefined {
  if (change.proposal) return change.proposal;
  if (!checkpoint || (change.proposalId && change.proposalId !== checkpoint.id)) return checkpoint;
  const { title, question, artifact, version, executionId, executionState, kind } = change;
  const told = { title, question, artifact, version, executionId, executionState };
  const merged: PlanProposal = {
    ...checkpoint,
    ...Object.fromEntries(Object.entries(told).filter(([, value]) => value !== undefined)),
    kind: normalizeProposalKind(kind, checkpoint.kind),
  };
  return isPendingProposal(merged) ? settledBy(merged, change) : merged;
}

const changedAt = ({ updatedAt, createdAt }: PlanProposal) =>
  Date.parse(updatedAt) || Date.parse(createdAt) || 0;

/** The newest proposal of a session; the later one of two that are as new. */
export function latestProposalOf(
  proposals: readonly PlanProposal[],
  sessionId: string,
): PlanProposal | undefined {
  return proposals
    .filter((proposal) => proposal.sessionId === sessionId)
    .reduce<PlanProposal | undefined>(
      (latest, proposal) => (latest && changedAt(latest) > changedAt(proposal) ? latest : proposal),
      undefined,
    );
}

/** Closes a proposal that waited for an answer here, while the main process no longer knows it. */
export function settleStaleProposal(
  proposal: PlanProposal | undefined,
  state: PlanningState,
  now: number,
): PlanProposal | undefined {
  if (!proposal || !isPendingProposal(proposal)) return proposal;
  const updatedAt = new Date(now).toISOString();
  if (proposal.expiresAt && Date.parse(proposal.expiresAt) <= now) {
    return { ...proposal, status: 'expired', updatedAt };
  }
  return state === 'inactive'
    ? { ...decided(proposal, 'approve'), updatedAt }
    : { ...proposal, status: 'interrupted', updatedAt };
}

/** A session acts while nothing is planned. */
export function sessionModeForPlanningState(
  state: PlanningState,
  kind: ProposalKind | undefined,
): SessionMode {
  return state === 'inactive' ? 'agent' : (kind ?? 'plan');
}

/** The planning state that a session's mode suggests, when nothing else is known of it. */
export function planningStateForMode(mode: SessionMode): PlanningState {
  return proposalKindForMode(mode) ? 'planning' : 'inactive';
}
