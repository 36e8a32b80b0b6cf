import type { TextKey } from '#shared/texts';
import { isLegacyFsPermission, LEGACY_FS_PERMISSIONS } from './file-policy.ts';

export type PermissionRisk = 'high' | 'medium' | 'low';

interface PermissionFacts {
  /** How the user sees it before an installation. */
  risk: PermissionRisk;
  /** Authors are told that users have to grant it by hand. Not the same as a high risk. */
  warnsAuthor?: true;
}

/** Everything that a plugin can be allowed. */
export const PLUGIN_PERMISSIONS = {
  'ui.panel': { risk: 'low' },
  'ui.view': { risk: 'high' },
  'ui.microphone': { risk: 'medium' },
  'ui.theme': { risk: 'low' },
  'ui.settings': { risk: 'high' },
  'ui.window.appearance': { risk: 'high' },
  'clipboard.read': { risk: 'medium' },
  'clipboard.write': { risk: 'medium' },
  notify: { risk: 'low' },
  'fs.read': { risk: 'medium' },
  'fs.write': { risk: 'high', warnsAuthor: true },
  'fs.delete': { risk: 'high', warnsAuthor: true },
  'agent.tool.register': { risk: 'high', warnsAuthor: true },
  'agent.prompt.inject': { risk: 'high', warnsAuthor: true },
  'agent.complete': { risk: 'high' },
  'agent.extension': { risk: 'high' },
  'provider.register': { risk: 'high' },
  'desktop.control': { risk: 'high' },
  'models.list': { risk: 'medium' },
  'project.create': { risk: 'high' },
  'session.read': { risk: 'high' },
  'session.import': { risk: 'high' },
  'session.read.own': { risk: 'high' },
  'session.update.own': { risk: 'high' },
  'session.delete.own': { risk: 'high' },
  'usage.read': { risk: 'medium' },
  'net.fetch': { risk: 'high', warnsAuthor: true },
  'shell.openExternal': { risk: 'medium' },
  'mcp.server.local': { risk: 'high' },
  'mcp.server.remote': { risk: 'high' },
  'background.service': { risk: 'high' },
  'bus.publish': { risk: 'medium' },
  'bus.subscribe': { risk: 'medium' },
  'browser.cdp': { risk: 'high', warnsAuthor: true },
  'audio.capture.background': { risk: 'high', warnsAuthor: true },
  'audio.playback.background': { risk: 'medium' },
  'speech.adapter.register': { risk: 'high', warnsAuthor: true },
  'keyboard.globalShortcut': { risk: 'medium' },
  'net.websocket': { risk: 'high', warnsAuthor: true },
} as const satisfies Record<string, PermissionFacts>;

export type PluginPermission = keyof typeof PLUGIN_PERMISSIONS;

export const isPluginPermission = (name: string): name is PluginPermission =>
  Object.hasOwn(PLUGIN_PERMISSIONS, name);

/** A name that this version does not know counts as dangerous. */
export function permissionRisk(name: string): PermissionRisk {
  if (isLegacyFsPermission(name)) return permissionRisk(`fs.${LEGACY_FS_PERMISSIONS[name].mode}`);
  return isPluginPermission(name) ? PLUGIN_PERMISSIONS[name].risk : 'high';
}

export const warnsAuthor = (name: string): boolean =>
  isPluginPermission(name) && 'warnsAuthor' in PLUGIN_PERMISSIONS[name];

/** The texts that name and explain a permission; a name that this version does not know has none. */
export function permissionTexts(name: string): { label: TextKey; help: TextKey } | undefined {
  if (!isPluginPermission(name) && !isLegacyFsPermission(name)) return undefined;
  return { label: `plugins.permissions.${name}`, help: `plugins.permissionHelp.${name}` };
}
