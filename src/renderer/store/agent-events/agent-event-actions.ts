import type { AgentEventEnvelope } from '#shared/chat';
import type { PlanChange } from '#shared/host';

export interface AgentEventActions {
  /** Takes every event of every session, in order. */
  handleAgentEvent(envelope: AgentEventEnvelope): void;
  handlePlansChanged(change: Partial<PlanChange>): void;
}
