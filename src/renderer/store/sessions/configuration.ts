import { api } from '#renderer/foundation';
import type { SessionRecord } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { SessionConfiguration } from '#shared/host';
import { isPendingProposal, planningStateForMode } from '../rules/proposals.ts';
import { withSession } from '../rules/session-rows.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';

/** The state with a session as host-core has configured it. */
export function withConfiguredSession(
  state: AppState,
  session: SessionRecord,
): Pick<AppState, 'sessions' | 'planningStates'> {
  return {
    ...withSession(state, session),
    planningStates: state.pendingPlans[session.id]
      ? state.planningStates
      : { ...state.planningStates, [session.id]: planningStateForMode(session.mode) },
  };
}

export type FlushPendingSessionConfiguration = (sessionId: string) => Promise<void>;

/**
 * Sends what was changed of a session's configuration while it ran. Never fails: a change that is
 * refused waits for the end of the next turn, unless a newer one takes its place.
 */
export function createConfigurationFlush(
  store: StoreAccess,
  { pendingSessionConfigurations: pending, sessionConfigurationFlushes: flushes }: SessionRuntime,
): FlushPendingSessionConfiguration {
  const isRunning = (sessionId: string) => store.get().runningSessions[sessionId] === true;

  const awaitsDecision = (sessionId: string) =>
    isPendingProposal(store.get().pendingPlans[sessionId]);

  /** False when there is nothing more to do about the change. */
  const send = async (sessionId: string, patch: SessionConfiguration): Promise<boolean> => {
    const { mode: _, ...others } = patch;
    try {
      // The decision about a plan brings the session its next mode.
      const changes = awaitsDecision(sessionId) ? others : patch;
      const { session } = await api.configureSession(sessionId, changes);
      if (pending.get(sessionId) === patch) pending.delete(sessionId);
      store.set((state) => withConfiguredSession(state, session));
      return true;
    } catch (error) {
      store.get().showToast(messageOf(error), { variant: 'error' });
      store
        .get()
        .refreshSessions()
        .catch(() => {});
      return pending.get(sessionId) !== patch;
    }
  };

  const flush = async (sessionId: string) => {
    try {
      for (;;) {
        const patch = pending.get(sessionId);
        if (!patch || isRunning(sessionId) || !(await send(sessionId, patch))) return;
      }
    } finally {
      flushes.delete(sessionId);
    }
  };

  return (sessionId) => {
    const underWay = flushes.get(sessionId);
    if (underWay) return underWay;
    if (isRunning(sessionId) || !pending.has(sessionId)) return Promise.resolve();
    const run = flush(sessionId);
    flushes.set(sessionId, run);
    return run;
  };
}
