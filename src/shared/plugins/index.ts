/** The manifest, rights and messages of plugins, for all programs. */
export { CONTRIBUTION_KINDS } from './contribution-kinds.ts';
export { fsGlobTest, isFsPathInScope, normalizeFsPath } from './file-globs.ts';
export {
  isDeniedFsPath,
  isLegacyFsPermission,
  LEGACY_FS_PERMISSIONS,
  type LegacyFsPermission,
  PLUGIN_FS_MODES,
  type PluginFsAccess,
  type PluginFsMode,
  type PluginFsPolicy,
  type PluginFsRule,
  resolveFsAccess,
} from './file-policy.ts';
export {
  type HostApiName,
  type HostApiWith,
  hostApiFacts,
  hostApiNames,
  isHostApiName,
  isPageApi,
} from './host-api.ts';
export {
  BROWSER_PLUGIN_ID,
  BROWSER_VIEW_ID,
  extensionToolName,
  PLUGIN_ID_PATTERN,
  pluginFolderName,
  pluginMcpToolKey,
  pluginName,
  pluginSkillId,
  pluginThemeId,
  pluginToolName,
  userMcpToolName,
} from './ids.ts';
export { resolvePluginLocalizedString } from './localized-text.ts';
export {
  PLUGIN_VIEW_ICONS,
  type PluginBusContribution,
  type PluginContributions,
  type PluginManifest,
  type PluginProviderContribution,
  type PluginServiceContribution,
  type PluginSettingContribution,
  type PluginSettingView,
  type PluginSkillContribution,
  type PluginThemeContribution,
  type PluginViewContribution,
  type ScenicText,
  type ScenicThemeCardContribution,
  type ScenicThemesContribution,
} from './manifest.ts';
export { type PluginMcpServer, resolveMcpRefs, validateMcpServer } from './mcp-servers.ts';
export {
  type BusMessage,
  type HostApiCall,
  MAX_UNANSWERED_WEIGHT,
  type MessageFromPlugin,
  type MessageToPlugin,
  PLUGIN_CALL_TIMEOUTS_MS,
  PLUGIN_HOOK_TIMEOUT_MS,
  PLUGIN_LOAD_TIMEOUT_MS,
  PLUGIN_SHUTDOWN_HOOK_TIMEOUT_MS,
  type PluginEvent,
  type PluginHostCall,
  type PluginHostCalls,
  type PluginHostCancel,
  type PluginHostEvent,
  type PluginHostInit,
  type PluginHostLog,
  type PluginHostMethod,
  type PluginHostResult,
  pluginFailure,
  readPluginMessage,
} from './messages.ts';
export {
  isLocalNetDomain,
  isNetSocketUrlAllowed,
  isNetUrlAllowed,
  parseNetDomains,
} from './network-policy.ts';
export { createPackageNameCheck } from './package-names.ts';
export {
  isPluginPanelWindowControlAction,
  PLUGIN_PAGE_ARGUMENTS,
  PLUGIN_PAGE_CHANNELS,
  PLUGIN_VIEW_LOCATION_EVENT,
  PLUGIN_VIEW_LOCATION_PARAM,
  type PluginPanelWindowControlAction,
  pluginPageEvent,
} from './page-bridge.ts';
export {
  isPluginPermission,
  type PermissionRisk,
  PLUGIN_PERMISSIONS,
  type PluginPermission,
  permissionRisk,
  permissionTexts,
  warnsAuthor,
} from './permissions.ts';
export { relativePathError } from './relative-path.ts';
export { isExternalThemeAssetPath, normalizeThemeAssetPath } from './theme-assets.ts';
export { sanitizeThemeCss, THEME_CSS_MAX_BYTES, type ThemeAssetResolver } from './theme-css.ts';
export {
  formatPluginThemeVariables,
  normalizePluginThemeVariableValues,
  validatePluginThemeVariables,
} from './theme-variables.ts';
export { contributedToolTitle, type ToolOwner } from './tool-title.ts';
export {
  busTopicAllowed,
  isValidBusTopic,
  isValidBusTopicPattern,
  matchesBusTopic,
} from './topics.ts';
export { isWindowBackgroundColor } from './validate-contributions.ts';
export { validateManifest } from './validate-manifest.ts';
export { netDomainsOf, widenedFsScope, widerPermissions } from './wider-access.ts';
