import type { SessionRuntime } from '../runtime/session-runtime.ts';
import type { StoreAccess } from '../state.ts';
import type { MessageActions } from './actions.ts';

export interface MessageSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  /** Sends what was changed of the session's configuration while it ran. */
  flushPendingSessionConfiguration(sessionId: string): Promise<void>;
}

/** Stands in until the actions are built. */
export function createMessageSlice(_options: MessageSliceOptions): MessageActions {
  return {} as MessageActions;
}
