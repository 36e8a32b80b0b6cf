/*
 * Gathers loose arguments into one payload object per call and hands it to `invoke` under a fixed
 * request key. The promise comes back untouched, so a refused request reaches the caller as an
 * `IpcError`. Optional objects are spread last: when missing they add nothing, and a key they
 * share with a named argument replaces it. No state is held between calls.
 */
import type { McpMarketSource, SkillMarketSource } from '#shared/catalogues';
import type { PluginTemplateName, RequestArgs, RequestContract } from '#shared/ipc';
import type { ActivationScope, Place } from '#shared/projects';
import { invoke } from './invoke.ts';

/** Laid over what a call sends of itself. */
type Options = Record<string, unknown>;
/** What a request changes, without what is changed. */
type Changes<Key extends keyof RequestContract> = Omit<RequestArgs<Key>[0], 'id'>;

/** Plugins, MCP servers, skills, subagents, and the market for them. */
export const extensionRequests = {
  createPluginFromTemplate: (template: PluginTemplateName) =>
    invoke('pluginCreateFromTemplate', { template }),
  setPluginAutoUpdate: (id: string, enabled: boolean) =>
    invoke('pluginSetAutoUpdate', { id, enabled }),
  // The settings stay under a key of their own instead of being spread, so a setting called `id`
  // cannot replace the plugin's id.
  setPluginSettings: (id: string, settings: Options) =>
    invoke('pluginSettingsSet', { id, settings }),
  setPluginScope: (id: string, scope: ActivationScope) => invoke('pluginSetScope', { id, scope }),
  setPluginScenicThemeBlur: (pluginId: string, themeId: string, blur: number) =>
    invoke('pluginScenicThemesSetBlur', { pluginId, themeId, blur }),
  // Options end up beside the two ids: `pluginViewOpen('p', 'v', { tabId: 't' })` sends `{
  // pluginId: 'p', viewId: 'v', tabId: 't' }`.
  pluginViewOpen: (pluginId: string, viewId: string, options?: Options) =>
    invoke('pluginViewOpen', { pluginId, viewId, ...options }),
  pluginViewClose: (
    pluginId: string,
    viewId: string,
    options?: { sessionId?: string; tabId?: string },
  ) => invoke('pluginViewClose', { pluginId, viewId, ...options }),
  // `more` comes whole or not at all: whoever passes it must name `sessionId`, even as undefined,
  // together with `keys`.
  pluginViewSetVisible: (
    pluginId: string,
    viewId: string,
    visible: boolean,
    more?: { sessionId: string | undefined; keys: string[] },
  ) => invoke('pluginViewSetVisible', { pluginId, viewId, visible, ...more }),
  pluginViewFocus: (pluginId: string, viewId: string) =>
    invoke('pluginViewFocus', { pluginId, viewId }),

  // The fields of `place` go out flat beside the id, and without it the payload is the id alone.
  // The other members that take a `Place` work the same way.
  removeMcpServer: (id: string, place?: Place) => invoke('mcpRemove', { id, ...place }),
  /** `agreedTo` says what the user has seen of a server that came with a project. */
  setMcpServerEnabled: (id: string, enabled: boolean, options?: Place & { agreedTo?: string }) =>
    invoke('mcpSetEnabled', { id, enabled, ...options }),
  setMcpServerScope: (id: string, scope: ActivationScope) => invoke('mcpSetScope', { id, scope }),
  testMcpServer: (id: string, place?: Place) => invoke('mcpTest', { id, ...place }),
  startMcpOAuth: (id: string, place?: Place) => invoke('mcpOauthStart', { id, ...place }),
  importMcpServers: (text: string) => invoke('mcpImport', { text }),
  // Null and undefined both become an empty object, so the channel gets an object in either case.
  scanExternalMcp: (options?: Options | null) => invoke('mcpImportScan', options ?? {}),
  searchMcpMarketRegistry: (
    query: string,
    sources: McpMarketSource[],
    options?: { more?: boolean; quick?: boolean },
  ) => invoke('mcpMarketSearch', { query, sources, ...options }),

  searchSkillMarket: (query: string, sources: SkillMarketSource[], options?: { quick?: boolean }) =>
    invoke('skillMarketSearch', { query, sources, ...options }),
  // The type is read from the request contract, so a change to the entry there shows up here when
  // compiling.
  fetchSkillMarketDocument: (entry: RequestArgs<'skillMarketFetch'>[0]['entry']) =>
    invoke('skillMarketFetch', { entry }),
  scanExternalSkills: (options?: Options | null) => invoke('skillImportScan', options ?? {}),
  // `Changes` leaves out `id`, because the spread comes after it and would otherwise replace the
  // first argument.
  updateUserSkill: (id: string, changes: Changes<'skillUpdate'>) =>
    invoke('skillUpdate', { id, ...changes }),
  readUserSkill: (id: string, place?: Place) => invoke('skillRead', { id, ...place }),
  removeUserSkill: (id: string, place?: Place) => invoke('skillRemove', { id, ...place }),
  setUserSkillEnabled: (id: string, enabled: boolean, place?: Place) =>
    invoke('skillSetEnabled', { id, enabled, ...place }),
  setUserSkillScope: (id: string, scope: ActivationScope) => invoke('skillSetScope', { id, scope }),
  revealUserSkill: (id: string, place?: Place) => invoke('skillReveal', { id, ...place }),

  updateUserSubagent: (id: string, changes: Changes<'subagentUpdate'>) =>
    invoke('subagentUpdate', { id, ...changes }),
  setUserSubagentEnabled: (id: string, enabled: boolean) =>
    invoke('subagentSetEnabled', { id, enabled }),
  setBuiltinSubagentEnabled: (id: string, enabled: boolean) =>
    invoke('subagentSetBuiltinEnabled', { id, enabled }),
  setUserSubagentScope: (id: string, scope: ActivationScope) =>
    invoke('subagentSetScope', { id, scope }),

  // Defaults stand in only for undefined: `marketRefresh()` sends `{ force: true }`. Wrap this and
  // its neighbours in a function when they serve as event handlers, since the first argument they
  // get is what they send.
  marketRefresh: (force = true) => invoke('marketRefresh', { force }),
  marketSearch: (query = '', category = '') => invoke('marketSearch', { query, category }),
  marketCheckUpdates: (refreshRemote = true) => invoke('marketCheckUpdates', { refreshRemote }),
  // A bare call sends `{ onlyAuto: true }`; pass false explicitly to send anything else.
  marketApplyUpdates: (onlyAuto = true) => invoke('marketApplyUpdates', { onlyAuto }),
  marketCancelInstall: (id: string) => invoke('marketCancelInstall', { id }),
};
