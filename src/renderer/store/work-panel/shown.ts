import type { PlanProposal } from '#shared/chat';
import type { AppState, WorkPanelTab } from '../state.ts';
import { fileTab } from './tabs.ts';

type PanelState = Pick<
  AppState,
  'page' | 'workPanelOpen' | 'workPanelTabs' | 'activeSessionId' | 'planCheckpoints'
>;

/** The latest plan or goal of the session on screen. */
export const activePlan = ({ activeSessionId = '', planCheckpoints }: PanelState) =>
  planCheckpoints[activeSessionId];

/**
 * Whether there is something to see in a tab. So far that is the document of a plan: other files,
 * the review and the views of plugins are still to come.
 */
export function isReadableTab(tab: WorkPanelTab, plan: PlanProposal | undefined): boolean {
  const path = plan?.artifact?.relativePath;
  return path !== undefined && path !== '' && tab.id === fileTab(path).id;
}

export function hasWorkPanel(state: PanelState): boolean {
  const plan = activePlan(state);
  return state.page !== 'scheduled' && state.workPanelTabs.some((tab) => isReadableTab(tab, plan));
}

export const isWorkPanelShown = (state: PanelState): boolean =>
  state.workPanelOpen && hasWorkPanel(state);
