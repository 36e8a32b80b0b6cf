import { notAvailableYet } from '#main/core';
import type {
  ExtensionCommand,
  ExtensionDiagnostic,
  ExtensionLoadReport,
  ExtensionUiResponse,
} from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';

export { createApplicationHandlers } from './api/application.ts';
export { createBrowserHandlers } from './api/browser.ts';
export { createBusHandlers } from './api/bus.ts';
export { createClipboardHandlers } from './api/clipboard/handlers.ts';
export { createClipboardHistory } from './api/clipboard/history.ts';
export { createConsent, type PluginConsent } from './api/consent.ts';
export { createDesktopControlHandlers } from './api/desktop-control.ts';
export { createPluginFiles } from './api/files/handlers.ts';
export { createHostApi } from './api/index.ts';
export { createModelHandlers } from './api/models.ts';
export { createNetworkHandlers } from './api/network/handlers.ts';
export { createNotificationHandlers } from './api/notifications.ts';
export { createRegistrationHandlers } from './api/registrations.ts';
export { createSessionHandlers } from './api/sessions.ts';
export { createPluginSettings } from './api/settings/settings.ts';
export { createPluginShortcuts } from './api/shortcuts.ts';
export { createSpeechHandlers } from './api/speech.ts';
export { createPluginThemes } from './api/themes.ts';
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
export { registerPluginIpc } from './requests.ts';
export { createThemeAssets } from './surfaces/theme-assets.ts';
export { keepThemeInUse } from './surfaces/theme-in-use.ts';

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
