import type { MainEvents } from '#main/core';
import type { AgentEventEnvelope } from '#shared/chat';
import type { SessionCoordination } from '../turns/coordination.ts';

export interface AgentAnnouncerOptions {
  coordination: Pick<SessionCoordination, 'activeTurns' | 'isStaleTerminalEvent'>;
  events: Pick<MainEvents, 'agent'>;
}

/** Without what only the agent reads, which can be long. */
function toldToAll(envelope: AgentEventEnvelope): AgentEventEnvelope {
  const { event } = envelope;
  if (event.type !== 'message_end' || !event.message.replay) return envelope;
  return { ...envelope, event: { ...event, message: { ...event.message, replay: undefined } } };
}

/**
 * The one way out for whatever the agents of this desktop do. The end of a turn that no longer runs
 * is no news, nor is a second one: host-core can be lost just while the first is being recorded.
 */
export function createAgentAnnouncer({ coordination, events }: AgentAnnouncerOptions) {
  /** The turn of each session whose end was told last. */
  const ended = new Map<string, string>();

  return function emitAgentEvent(envelope: AgentEventEnvelope): void {
    if (coordination.isStaleTerminalEvent(envelope)) return;
    const { sessionId, event } = envelope;
    if (envelope.turnId && (event.type === 'agent_end' || event.type === 'error')) {
      if (ended.get(sessionId) === envelope.turnId) return;
      ended.set(sessionId, envelope.turnId);
    }
    const turnId = envelope.turnId ?? coordination.activeTurns.get(sessionId);
    events.agent.emit({ envelope: toldToAll(envelope), turnId, origin: 'desktop' });
  };
}
