/** The manifest, rights and messages of plugins, for all programs. */

export * from './contribution-kinds.ts';
export { isValidShortcutShape, isWindowBackgroundColor } from './contributions.ts';
export { fsGlobTest, isFsPathInScope, matchFsGlob, normalizeFsPath } from './file-globs.ts';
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
  parseFsPolicy,
  resolveFsAccess,
} from './file-policy.ts';
export * from './host-api.ts';
export * from './ids.ts';
export { resolvePluginLocalizedString } from './localized-text.ts';
export * from './manifest.ts';
export { type PluginMcpServer, resolveMcpRefs, validateMcpServer } from './mcp-servers.ts';
export * from './messages.ts';
export {
  isLocalNetDomain,
  isNetSocketUrlAllowed,
  isNetUrlAllowed,
  parseNetDomains,
} from './network-policy.ts';
export { createPackageNameCheck } from './package-names.ts';
export * from './page-bridge.ts';
export * from './permissions.ts';
export { relativePathError } from './relative-path.ts';
export * from './theme-assets.ts';
export * from './theme-css.ts';
export * from './theme-variables.ts';
export { contributedToolTitle, type ToolOwner } from './tool-title.ts';
export {
  busTopicAllowed,
  isValidBusTopic,
  isValidBusTopicPattern,
  matchesBusTopic,
} from './topics.ts';
export { validateManifest } from './validation.ts';
export { widenedFsScope, widerPermissions } from './wider-access.ts';
