/** The clients of the two child processes, and what brings a child back that has died. */
export { AgentSidecar, type SidecarExitInfo } from './agent-sidecar.ts';
export { HostProcess, type HostProcessOptions } from './host-process.ts';
export {
  HostProxy,
  type SubagentModelResolver,
  type TrustedExtensionBridge,
} from './host-proxy.ts';
export { detectRuntimeArch, type RuntimeArch } from './host-runtime/architecture.ts';
export type { ApplicationFolders } from './host-runtime/binary.ts';
export {
  DB_SCHEMA_TOO_NEW_STATUS,
  isUnrecoverableHostFailure,
  STORE_DAMAGED_STATUS,
  type StoreDamage,
  schemaTooNewOf,
  storeDamageOf,
} from './host-runtime/diagnosis.ts';
export { GLIBC_UNSUPPORTED_STATUS, isGlibcUnsupportedError } from './host-runtime/glibc.ts';
export {
  type ChildrenState,
  createHostRuntime,
  type HostRuntimeOptions,
} from './host-runtime/runtime.ts';
export { type LocalToolHandler, type LocalToolResult, toolRefusal } from './local-tools.ts';
export type { ChildExitInfo } from './rpc-child.ts';
export {
  type ChildKind,
  RuntimeSupervisor,
  type RuntimeSupervisorEvent,
} from './supervisor.ts';
