import type { AppState, StoreAccess } from '../state.ts';
import type { TranscriptNavigationActions } from './actions.ts';

export interface TranscriptNavigation {
  actions: TranscriptNavigationActions;
  /** After every change of the store: closes the views that no longer fit. */
  reconcile(next: AppState, previous: AppState): void;
}

/** Stands in until the actions are built. */
export function createTranscriptNavigation(_store: StoreAccess): TranscriptNavigation {
  return { actions: {} as TranscriptNavigationActions, reconcile() {} };
}
