import type { PlanProposal } from '#shared/chat';
import type { AppState, Page, WorkPanelTab } from '../state.ts';
import { fileTab } from './tabs.ts';

type PanelState = Pick<AppState, 'page' | 'workPanelOpen' | 'activeSessionId' | 'planCheckpoints'>;

/** The latest plan or goal of the session on screen. */
export const activePlan = ({ activeSessionId = '', planCheckpoints }: PanelState) =>
  planCheckpoints[activeSessionId];

/** The document of that plan has a tab like any file. */
export const isPlanTab = (tab: WorkPanelTab, plan: PlanProposal | undefined): boolean =>
  Boolean(plan?.artifact?.relativePath) && tab.id === fileTab(plan?.artifact.relativePath ?? '').id;

/** Pages that have nothing to do with the session, and need all the room. */
const PAGES_WITHOUT_PANEL: ReadonlySet<Page> = new Set(['scheduled', 'plugins']);

/** Whether there is a panel: each session has one of its own. */
export const hasWorkPanel = ({ page, activeSessionId }: PanelState): boolean =>
  !PAGES_WITHOUT_PANEL.has(page) && activeSessionId !== undefined;

export const isWorkPanelShown = (state: PanelState): boolean =>
  state.workPanelOpen && hasWorkPanel(state);
