/*
 * Returns an empty object typed as the navigation actions, without reading the store or the
 * runtime it is given.
 */
import type { SessionRuntime } from '../runtime/session-runtime.ts';
import type { StoreAccess } from '../state.ts';
import type { NavigationActions } from './actions.ts';

export interface NavigationSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
}

/** Stands in until the actions are built. */
export function createNavigationSlice(_options: NavigationSliceOptions): NavigationActions {
  return {} as NavigationActions;
}
