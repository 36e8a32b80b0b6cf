import type { Status } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ScheduledRun } from '#shared/host';
import type { TextKey } from '#shared/texts';

const STATES = {
  running: ['running', 'scheduled.statusRunning'],
  completed: ['completed', 'scheduled.statusCompleted'],
  aborted: ['stopped', 'scheduled.statusAborted'],
  error: ['failed', 'scheduled.statusError'],
} as const satisfies Record<ScheduledRun['status'], [Status, TextKey]>;

/**
 * How a run is, by mark and word. One that waits for the user is marked as in the sidebar, also when
 * its turn has ended with a plan to approve.
 */
export function useRunState(run: ScheduledRun): { status: Status; textKey: TextKey } {
  const id = run.sessionId ?? '';
  const isAsking = useAppStore(
    ({ pendingPermissions, pendingAsks, pendingPlans }) =>
      Boolean(pendingPermissions[id]?.length || pendingAsks[id]?.length) || id in pendingPlans,
  );
  if (isAsking) return { status: 'permission', textKey: 'scheduled.statusRunning' };
  const [status, textKey] = STATES[run.status];
  return { status, textKey };
}
