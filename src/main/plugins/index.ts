export { createApplicationHandlers } from './api/application.ts';
export { type BrowserTab, createBrowserHandlers, type PluginBrowser } from './api/browser.ts';
export { createBusHandlers } from './api/bus.ts';
export { createClipboardHandlers } from './api/clipboard/handlers.ts';
export { createClipboardHistory } from './api/clipboard/history.ts';
export { createConsent, type PluginConsent } from './api/consent.ts';
export { createDesktopControlHandlers } from './api/desktop-control.ts';
export { createPluginFiles } from './api/files/handlers.ts';
export { createModelHandlers } from './api/models.ts';
export { createNetworkHandlers } from './api/network/handlers.ts';
export { createNotificationHandlers } from './api/notifications.ts';
export { createRegistrationHandlers } from './api/registrations.ts';
export { createSessionHandlers } from './api/sessions.ts';
export { createPluginSettings } from './api/settings/settings.ts';
export { createPluginShortcuts } from './api/shortcuts.ts';
export { createSpeechHandlers } from './api/speech.ts';
export { createPluginThemes } from './api/themes.ts';
export { createAgentExtensionRegistration } from './declared/agent-extensions.ts';
export { createMcpServerRegistration } from './declared/mcp-servers.ts';
export { createSkillRegistration } from './declared/skills.ts';
export { type AgentExtensionBridge, createAgentExtensionBridge } from './extensions/bridge.ts';
export { registerAgentExtensionIpc } from './extensions/requests.ts';
export { registerExtensionImportIpc } from './imported/requests.ts';
export { createInstalledPlugins, type InstalledPlugins } from './installed/installed.ts';
export { createPluginStart, type PluginStart } from './installed/start-up.ts';
export {
  type PluginDevServices,
  type PluginDevTool,
  registerPluginDevTools,
} from './packages/agent-tools.ts';
export type { LoadedPlugin } from './process/loaded-plugin.ts';
export {
  createPluginRuntime,
  type PluginRuntime,
  type PluginRuntimeServices,
} from './process/runtime.ts';
export { registerPluginIpc } from './requests.ts';
export {
  createDock,
  type Dock,
  type DockedPlace,
  type PluginViewSurface,
} from './surfaces/dock.ts';
export { createPluginPages } from './surfaces/pages.ts';
export { createPluginPanelHost, type PluginPanelHost } from './surfaces/panels.ts';
export { type BrowserTabs, registerPluginUiIpc } from './surfaces/requests.ts';
export { createThemeAssets } from './surfaces/theme-assets.ts';
export { keepThemeInUse } from './surfaces/theme-in-use.ts';
export { createPluginViewHost } from './surfaces/views.ts';
export { leavesKeyboard, windowKeys } from './surfaces/window-keys.ts';
