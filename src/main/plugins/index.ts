import { notAvailableYet } from '#main/core';
import type {
  ExtensionCommand,
  ExtensionDiagnostic,
  ExtensionLoadReport,
  ExtensionUiResponse,
} from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';

export { createBusHandlers } from './api/bus.ts';
export { createConsent } from './api/consent.ts';
export { createPluginFiles } from './api/files/handlers.ts';
export { createHostApi } from './api/index.ts';
export { createModelHandlers } from './api/models.ts';
export { createNetworkHandlers } from './api/network/handlers.ts';
export { createRegistrationHandlers } from './api/registrations.ts';
export { createSessionHandlers } from './api/sessions.ts';
export { createSpeechHandlers } from './api/speech.ts';
export { createAgentExtensionEntry } from './declared/agent-extensions.ts';
export { createMcpServerEntry } from './declared/mcp-servers.ts';
export { createSkillEntry } from './declared/skills.ts';
export {
  type PluginDevServices,
  type PluginDevTool,
  registerPluginDevTools,
} from './packages/agent-tools.ts';
export {
  createPluginRuntime,
  type PluginRuntime,
  type PluginRuntimeOptions,
} from './process/runtime.ts';
export { createPluginStart, type PluginStart } from './process/start-up.ts';

/** What the agent extensions of plugins publish in the sessions, and ask the user there. */
export interface AgentExtensionBridge {
  /** Takes the place of the session's former commands. */
  publishCommands(sessionId: string, commands: ExtensionCommand[]): void;
  /** The same for diagnostics; reports stay until there are new ones. */
  publishDiagnostics(
    sessionId: string,
    diagnostics: ExtensionDiagnostic[],
    reports: ExtensionLoadReport[],
  ): void;
  requestUi(request: JsonRecord): Promise<ExtensionUiResponse>;
  /** Answers what the session's extensions still ask as dismissed. */
  cancelPrompts(sessionId: string): void;
  /** Of all sessions, the first of each name. */
  allCommands(): ExtensionCommand[];
}

/** Until plugins can be loaded, no extension has anything to say. */
export function createAgentExtensions(): AgentExtensionBridge {
  return {
    publishCommands() {},
    publishDiagnostics() {},
    requestUi: () => Promise.reject(notAvailableYet('A question of an extension')),
    cancelPrompts() {},
    allCommands: () => [],
  };
}
