import type { StoreAccess } from '../state.ts';
import type { WorkPanelActions } from './actions.ts';

export interface WorkPanelSliceOptions {
  store: StoreAccess;
  /** A session that is on its way to the screen does not show its panel yet. */
  isSessionSelectionPending(sessionId: string): boolean;
}

/** Stands in until the actions are built. */
export function createWorkPanelSlice(_options: WorkPanelSliceOptions): WorkPanelActions {
  return {} as WorkPanelActions;
}
