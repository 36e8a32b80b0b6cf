import type { SendToRenderer } from '#main/core';
import type { AgentEventEnvelope } from '#shared/chat';
import type { Backends } from '../ports.ts';
import type { SessionCoordination } from '../turns/coordination.ts';
import { createPageCatchUp } from './page-catch-up.ts';

export interface AgentEventsOptions extends Pick<Backends, 'getHost' | 'getAgentHostBridge'> {
  coordination: Pick<SessionCoordination, 'activeTurns' | 'isStaleTerminalEvent'>;
  /** Execution reporting, and the link to the user's phone. Neither fails. */
  observeReportingEvent(envelope: AgentEventEnvelope): void;
  observePhoneEvent(envelope: AgentEventEnvelope): void;
  sendToRenderer: SendToRenderer;
}

/**
 * The one way out for whatever an agent does: each event reaches every receiver, in the same
 * order, before the call returns. The end of a turn that no longer runs reaches none.
 */
export function createAgentEvents(options: AgentEventsOptions) {
  const { coordination, getAgentHostBridge, sendToRenderer } = options;
  const catchUp = createPageCatchUp(options);

  return {
    emitAgentEvent(envelope: AgentEventEnvelope): void {
      if (coordination.isStaleTerminalEvent(envelope)) return;
      const turnId = envelope.turnId ?? coordination.activeTurns.get(envelope.sessionId);
      options.observeReportingEvent({ ...envelope, turnId });
      getAgentHostBridge()?.ingest(envelope);
      options.observePhoneEvent(envelope);
      catchUp.note(envelope);
      sendToRenderer('agentMessage', envelope);
    },

    tellNewPage: catchUp.tellNewPage,
  };
}
