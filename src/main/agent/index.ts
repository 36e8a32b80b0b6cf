/** The turns of the desktop's sessions: begun, steered, stopped, recorded and ended once. */
export { type AgentIpcOptions, registerAgentIpc } from './chat/register.ts';
export type { ChatModel, ResolveChatModel } from './launch/chat-model.ts';
export { previewWithoutBrowser } from './launch/document-tools.ts';
export { createSidecarEquipment } from './launch/equipment.ts';
export { createSessionLaunchRuntime } from './launch/launch.ts';
export { createPlanRuntime } from './plans/runtime.ts';
export type * from './ports.ts';
export { createAgentAnnouncer } from './runtime/agent-events.ts';
export { createScheduledRuntime } from './runtime/legacy-schedule.ts';
export {
  createRuntimeLifecycle,
  type RuntimeLifecycleOptions,
} from './runtime/lifecycle.ts';
export { createPageCatchUp } from './runtime/page-catch-up.ts';
export { createEventPersistence } from './runtime/persistence.ts';
export { createSidecarRuntime, type SidecarRuntimeOptions } from './runtime/sidecar.ts';
export { createSessionCoordination, type SessionCoordination } from './turns/coordination.ts';
