import type { SessionRuntime } from '../runtime/session-runtime.ts';
import type { StoreAccess } from '../state.ts';
import type { ProjectActions } from './actions.ts';

export interface ProjectSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  /** Sessions that the user has named. */
  manualSessionTitles: Set<string>;
}

/** Stands in until the actions are built. */
export function createProjectSlice(_options: ProjectSliceOptions): ProjectActions {
  return {} as ProjectActions;
}
