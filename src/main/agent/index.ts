/** The turns of the desktop's sessions: begun, steered, stopped, recorded and ended once. */
export {
  type ChatCommands,
  type ChatCommandsOptions,
  createChatCommands,
} from './chat/chat-commands.ts';
export { registerAgentIpc } from './chat/requests.ts';
export type { ChatModel, ResolveChatModel } from './launch/chat-model.ts';
export type { UserExtensions } from './launch/extensions.ts';
export { createSessionLaunchRuntime, type SessionLaunchRuntime } from './launch/launch.ts';
export { createFolderInstructions } from './launch/project.ts';
export { createSubagentModelResolver } from './launch/subagent-models.ts';
export { createPlanRuntime } from './plans/runtime.ts';
export type * from './ports.ts';
export { createAgentAnnouncer } from './runtime/agent-events.ts';
export { createLegacyScheduleImport } from './runtime/legacy-schedule.ts';
export { createPageCatchUp, type PageCatchUp } from './runtime/page-catch-up.ts';
export { createEventPersistence } from './runtime/persistence.ts';
export {
  createRuntimeLifecycle,
  type RuntimeLifecycle,
} from './runtime/runtime-lifecycle.ts';
export { createSidecarRuntime, type SidecarRuntimeOptions } from './runtime/sidecar.ts';
export { createSessionCoordination, type SessionCoordination } from './turns/coordination.ts';
