/** The clients of the two child processes, and what brings a child back that has died. */
export { AgentSidecar, type AgentSidecarOptions, type SidecarExitInfo } from './agent-sidecar.ts';
export { HostProcess, type HostProcessOptions } from './host-process.ts';
export type {
  ProjectInstructionResolver,
  ProxiedHost,
  SubagentModelResolver,
  TrustedExtensionBridge,
  VendorAuthResolver,
} from './host-proxy.ts';
export type { LocalToolHandler, LocalToolInput, LocalToolResult } from './local-tools.ts';
export type { ChildExitInfo, Launch } from './rpc-child.ts';
export {
  type ChildKind,
  RuntimeSupervisor,
  type RuntimeSupervisorEvent,
  type RuntimeSupervisorOptions,
} from './supervisor.ts';
