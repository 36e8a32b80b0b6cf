import type { MainEvents } from '#main/core';
import type { AgentEventEnvelope } from '#shared/chat';
import type { SessionCoordination } from '../turns/coordination.ts';

export interface AgentAnnouncerOptions {
  coordination: Pick<SessionCoordination, 'activeTurns' | 'isStaleTerminalEvent'>;
  events: Pick<MainEvents, 'agent'>;
}

/**
 * The one way out for whatever the agents of this desktop do. The end of a turn that no longer runs
 * is no news.
 */
export function createAgentAnnouncer({ coordination, events }: AgentAnnouncerOptions) {
  return function emitAgentEvent(envelope: AgentEventEnvelope): void {
    if (coordination.isStaleTerminalEvent(envelope)) return;
    const turnId = envelope.turnId ?? coordination.activeTurns.get(envelope.sessionId);
    events.agent.emit({ envelope, turnId, origin: 'desktop' });
  };
}
