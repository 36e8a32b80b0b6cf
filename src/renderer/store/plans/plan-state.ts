/*
 * Turns a session's planning state and proposal into store changes. withPlanChange merges a change
 * into the stored checkpoint, then spreads the results of withPlanning, withPlanningMode and
 * withRunning into one update, so planning, mode and running marks change together. These helpers
 * only compute; openPlanArtifact is the one that acts, through the panel action passed to it.
 */
import { normalizeProposalKind, type PlanProposal } from '#shared/chat';
import { withoutRecordKey } from '../keyed.ts';
import {
  isPendingProposal,
  isPlanExecutionActive,
  mergePlanChange,
  type PlanStep,
  sessionModeForPlanningState,
} from '../rules/proposals.ts';
import { withRunning } from '../rules/running.ts';
import type { AppState } from '../state.ts';
import type { AppStore, StateChange } from '../store-access.ts';
import { fileTabFor } from '../work-panel/tabs.ts';

type PlanState = Pick<AppState, 'planningStates' | 'planCheckpoints' | 'pendingPlans'>;

/** Writes where a session's planning stands, with the proposal that belongs to it. */
export function withPlanning(
  state: PlanState,
  sessionId: string,
  planningState: PlanStep['state'],
  proposal: PlanProposal | undefined,
): PlanState {
  // Both must hold: an answered proposal, or one in another planning state, is removed from
  // pendingPlans. Its checkpoint stays.
  const isWaiting = planningState === 'awaiting_approval' && isPendingProposal(proposal);
  return {
    planningStates: { ...state.planningStates, [sessionId]: planningState },
    planCheckpoints: proposal
      ? { ...state.planCheckpoints, [sessionId]: proposal }
      : state.planCheckpoints,
    pendingPlans:
      proposal && isWaiting
        ? { ...state.pendingPlans, [sessionId]: proposal }
        : withoutRecordKey(state.pendingPlans, sessionId),
  };
}

/** The mode that a session has while its planning stands so. */
export function withPlanningMode(
  { sessions }: Pick<AppState, 'sessions'>,
  sessionId: string,
  planningState: PlanStep['state'],
  kind: PlanProposal['kind'] | undefined,
): Pick<AppState, 'sessions'> {
  const mode = sessionModeForPlanningState(planningState, kind);
  // With no such session, or one already in this mode, the index is -1, sessions[-1] is undefined
  // and the same array goes back.
  const at = sessions.findIndex((session) => session.id === sessionId && session.mode !== mode);
  const session = sessions[at];
  return { sessions: session ? sessions.with(at, { ...session, mode }) : sessions };
}

/** The state after host-core has told a change: mode and running marks follow it. */
export function withPlanChange(state: AppState, sessionId: string, change: PlanStep): StateChange {
  const earlier = state.planCheckpoints[sessionId];
  const proposal = mergePlanChange(earlier, change);
  const isActive = isPlanExecutionActive(proposal);
  const kind = change.kind ? normalizeProposalKind(change.kind) : proposal?.kind;
  return {
    ...withPlanning(state, sessionId, change.state, proposal),
    ...withPlanningMode(state, sessionId, change.state, kind),
    ...((isActive || isPlanExecutionActive(earlier)) && withRunning(state, sessionId, isActive)),
  };
}

/** Shows the document of a proposal beside its session. */
export function openPlanArtifact(
  { artifact, sessionId }: PlanProposal,
  {
    openWorkPanelTabForSession,
    pluginViews,
  }: Pick<AppStore, 'openWorkPanelTabForSession' | 'pluginViews'>,
): void {
  if (!artifact?.relativePath) return;
  openWorkPanelTabForSession(sessionId, fileTabFor(artifact.relativePath, pluginViews));
}
