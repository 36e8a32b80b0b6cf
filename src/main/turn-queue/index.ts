/** Admits the turns of all sessions, keeps their queues, and lets sessions work together. */
export { type AgentHostBridge, createAgentHostBridge } from './bridge/bridge.ts';
export { InflightCheckpointer } from './checkpointer.ts';
export { SESSION_COLLABORATION_OPERATIONS } from './collaboration/operations.ts';
export {
  createSessionCollaborationService,
  type SessionCollaboration,
  type SessionCollaborationOptions,
} from './collaboration/service.ts';
export { readSessionCollaboration } from './collaboration/status.ts';
export type { AgentHost } from './engine/agent-host.ts';
export { EventStream } from './engine/events.ts';
export { resolveSessionMessageInput } from './session-message.ts';
