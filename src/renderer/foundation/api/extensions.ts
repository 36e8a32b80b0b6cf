import type { PluginTemplateName } from '#shared/ipc';
import type { ActivationScope } from '#shared/projects';
import { invoke } from './invoke.ts';

/** Laid over what a call sends of itself. */
type Options = Record<string, unknown>;

/** Plugins, MCP servers, skills, subagents, and the market for them. */
export const extensionRequests = {
  createPluginFromTemplate: (template: PluginTemplateName) =>
    invoke('pluginCreateFromTemplate', { template }),
  setPluginAutoUpdate: (id: string, enabled: boolean) =>
    invoke('pluginSetAutoUpdate', { id, enabled }),
  setPluginSettings: (id: string, settings: Options) =>
    invoke('pluginSettingsSet', { id, settings }),
  setPluginScope: (id: string, scope: ActivationScope) => invoke('pluginSetScope', { id, scope }),
  setPluginScenicThemeBlur: (pluginId: string, themeId: string, blur: number) =>
    invoke('pluginScenicThemesSetBlur', { pluginId, themeId, blur }),
  pluginViewOpen: (pluginId: string, viewId: string, options?: Options) =>
    invoke('pluginViewOpen', { pluginId, viewId, ...options }),
  pluginViewClose: (
    pluginId: string,
    viewId: string,
    options?: { sessionId?: string; tabId?: string },
  ) => invoke('pluginViewClose', { pluginId, viewId, ...options }),
  pluginViewSetVisible: (pluginId: string, viewId: string, visible: boolean, sessionId?: string) =>
    invoke('pluginViewSetVisible', { pluginId, viewId, visible, sessionId }),

  removeMcpServer: (id: string, options?: Options) => invoke('mcpRemove', { id, ...options }),
  setMcpServerEnabled: (id: string, enabled: boolean, options?: Options) =>
    invoke('mcpSetEnabled', { id, enabled, ...options }),
  setMcpServerScope: (id: string, scope: unknown) => invoke('mcpSetScope', { id, scope }),
  testMcpServer: (id: string, options?: Options) => invoke('mcpTest', { id, ...options }),
  startMcpOAuth: (id: string, options?: Options) => invoke('mcpOauthStart', { id, ...options }),
  importMcpServers: (text: string) => invoke('mcpImport', { text }),
  scanExternalMcp: (options?: Options | null) => invoke('mcpImportScan', options ?? {}),
  searchMcpMarketRegistry: (query: string, sources: unknown, options?: Options) =>
    invoke('mcpMarketSearch', { query, sources, ...options }),

  searchSkillMarket: (query: string, sources: unknown) =>
    invoke('skillMarketSearch', { query, sources }),
  fetchSkillMarketDocument: (entry: unknown) => invoke('skillMarketFetch', { entry }),
  scanExternalSkills: (options?: Options | null) => invoke('skillImportScan', options ?? {}),
  updateUserSkill: (id: string, changes: Options) => invoke('skillUpdate', { id, ...changes }),
  readUserSkill: (id: string, options?: Options) => invoke('skillRead', { id, ...options }),
  removeUserSkill: (id: string, options?: Options) => invoke('skillRemove', { id, ...options }),
  setUserSkillEnabled: (id: string, enabled: boolean, options?: Options) =>
    invoke('skillSetEnabled', { id, enabled, ...options }),
  setUserSkillScope: (id: string, scope: unknown) => invoke('skillSetScope', { id, scope }),
  revealUserSkill: (id: string, options?: Options) => invoke('skillReveal', { id, ...options }),

  updateUserSubagent: (id: string, changes: Options) =>
    invoke('subagentUpdate', { id, ...changes }),
  setUserSubagentEnabled: (id: string, enabled: boolean) =>
    invoke('subagentSetEnabled', { id, enabled }),
  setBuiltinSubagentEnabled: (id: string, enabled: boolean) =>
    invoke('subagentSetBuiltinEnabled', { id, enabled }),
  setUserSubagentScope: (id: string, scope: unknown) => invoke('subagentSetScope', { id, scope }),

  marketRefresh: (force = true) => invoke('marketRefresh', { force }),
  marketSearch: (query = '', category = '') => invoke('marketSearch', { query, category }),
  marketCheckUpdates: (refreshRemote = true) => invoke('marketCheckUpdates', { refreshRemote }),
  marketApplyUpdates: (onlyAuto = true) => invoke('marketApplyUpdates', { onlyAuto }),
  marketCancelInstall: (id: string) => invoke('marketCancelInstall', { id }),
};
