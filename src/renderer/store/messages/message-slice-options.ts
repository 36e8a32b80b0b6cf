import type { SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';

export interface MessageSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  /** Sends what was changed of the session's configuration while it ran. */
  flushPendingSessionConfiguration(sessionId: string): Promise<void>;
}
