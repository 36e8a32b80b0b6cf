import type { AgentSidecar } from '#main/children';
import type { HostClient, SessionCollaboration } from '#shared/host';

/** A session's tasks for others and theirs for it, with its status as the agent tells it. */
export async function readSessionCollaboration(
  host: HostClient,
  sidecar: Pick<AgentSidecar, 'call'> | null,
  sessionId: string,
): Promise<SessionCollaboration> {
  const [summary, live] = await Promise.all([
    host.call('session.collaboration.status', { sessionId }),
    sidecar?.call('agent.getStatus', { sessionId }),
  ]);
  if (live?.status.sessionId !== sessionId || !live.status.isRunning) return summary;
  // The agent knows of its own questions, host-core of the tools that wait for permission.
  const waits = live.status.pendingToolConfirmations > 0 || summary.status === 'waiting_permission';
  return {
    ...summary,
    status: waits ? 'waiting_permission' : 'running',
    observedAt: new Date().toISOString(),
  };
}
