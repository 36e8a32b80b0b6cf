/*
 * Compares the permissions that a manifest declares with what it contributes and with the text of
 * its main module. permissionFindings needs the manifest alone, while apiFindings also takes the
 * program's text, which the caller has to read. Both are plain generators that touch no file. A
 * permission that is unknown, or that a contribution needs and lacks, is an error; everything else
 * is a warning, as the plugin can still be packed.
 */
import {
  type HostApiName,
  hostApiFacts,
  isLegacyFsPermission,
  isLocalNetDomain,
  isPageApi,
  isPluginPermission,
  LEGACY_FS_PERMISSIONS,
  type LegacyFsPermission,
  type PluginManifest,
  type PluginPermission,
  warnsAuthor,
} from '#shared/plugins';
import { skillPaths } from './check-content.ts';
import { error, type Finding, warning } from './findings.ts';

/**
 * Each phrase ends the sentence "… and grants …" in nameFinding. The Record type makes the
 * compiler demand one for every legacy name.
 */
const LEGACY_GRANTS: Record<LegacyFsPermission, string> = {
  'fs.read.workspace': 'the whole workspace for reading',
  'fs.write.workspace': 'nothing until manifest.fs says where',
  'fs.delete.workspace': 'only the files this plugin wrote',
};

/**
 * The calls by which the main module shows that it uses a permission. The others are used by what the
 * manifest contributes, too.
 */
const PERMISSION_API_HINTS: { readonly [Name in PluginPermission]?: readonly HostApiName[] } = {
  'ui.panel': ['ui.openPanel', 'ui.closePanel'],
  notify: [
    'ui.notify',
    'ui.getNotificationPermission',
    'ui.requestNotificationPermission',
    'ui.showNativeNotification',
  ],
  'clipboard.read': ['clipboard.readText', 'clipboard.getHistory'],
  'clipboard.write': ['clipboard.writeText'],
  'fs.read': [
    'fs.readText',
    'fs.stat',
    'fs.readRange',
    'fs.readPreview',
    'fs.openDefault',
    'fs.reveal',
    'fs.glob',
    'fs.list',
    'fs.requestDirectory',
  ],
  'fs.write': ['fs.writeText'],
  'fs.delete': ['fs.remove'],
  'agent.tool.register': ['agent.registerTool'],
  'speech.adapter.register': ['speech.registerAdapter'],
  'net.fetch': ['net.fetch'],
  'audio.capture.background': [
    'audio.getInputDevices',
    'audio.openInput',
    'audio.closeInput',
    'audio.getCaptureState',
    'audio.onInputFrame',
  ],
  'audio.playback.background': [
    'audio.openOutput',
    'audio.writeOutput',
    'audio.stopOutput',
    'audio.closeOutput',
  ],
  'net.websocket': ['net.websocket.connect', 'net.websocket.send', 'net.websocket.close'],
  'keyboard.globalShortcut': [
    'keyboard.registerGlobalShortcut',
    'keyboard.unregisterGlobalShortcut',
    'keyboard.listGlobalShortcuts',
  ],
  'shell.openExternal': ['shell.openExternal'],
  'browser.cdp': [
    'browser.navigate',
    'browser.snapshot',
    'browser.screenshot',
    'browser.click',
    'browser.fill',
    'browser.evaluate',
    'browser.console',
    'browser.cdp',
  ],
};

/**
 * Undefined stands for a current permission. The two guards also narrow the type, so that the
 * lookups below can't miss: "fly" ends as an error, "fs.read.workspace" goes on to the warning.
 */
function nameFinding(permission: string): Finding | undefined {
  if (isPluginPermission(permission)) return undefined;
  if (!isLegacyFsPermission(permission)) {
    const message = `permission "${permission}" is not a known Wexa-Desktop permission`;
    return error('permission.unknown', message);
  }
  const { mode } = LEGACY_FS_PERMISSIONS[permission];
  const message = `permission "${permission}" predates file scopes: the host rewrites it to "fs.${mode}" and grants ${LEGACY_GRANTS[permission]}`;
  return warning('permission.legacy-fs', message);
}

function* scopeFindings({ fs, permissions = [] }: PluginManifest): Generator<Finding> {
  // Reading is left out: a missing scope is only reported for the modes that change files.
  for (const mode of ['write', 'delete'] as const) {
    // The defaults let a manifest without "fs", or without this mode, count as one with no scope.
    const { scope = [], root, own = false } = fs?.[mode] ?? {};
    // Any one of the three is enough. With "fs.write" and "fs.delete" declared and only delete set
    // to "own": true, a single warning comes out, for write.
    const hasScope = scope.length > 0 || root === 'userSelected' || own;
    if (!permissions.includes(`fs.${mode}`) || hasScope) continue;
    const way =
      mode === 'delete' ? ' (add a scope, or "own": true to reach what this plugin wrote)' : '';
    const message = `"fs.${mode}" is declared without a manifest.fs.${mode} scope, so every ${mode} asks the user${way}`;
    yield warning('permission.fs-no-scope', message);
  }
}

/**
 * An empty list counts as absent, so "views": [] neither needs a permission nor justifies one.
 */
const isFilledList = (value: unknown) => Array.isArray(value) && value.length > 0;

/** Whether what the plugin asks for fits what it brings. */
export function* permissionFindings(manifest: PluginManifest): Generator<Finding> {
  const { permissions = [], contributes, net, ui } = manifest;
  for (const permission of permissions) {
    const finding = nameFinding(permission);
    if (finding) yield finding;
  }
  yield* scopeFindings(manifest);
  // All names go into one warning, however many there are.
  const risky = permissions.filter(warnsAuthor);
  if (risky.length > 0) {
    const message = `high-risk permissions require an explicit user grant: ${risky.join(', ')}`;
    yield warning('permission.high-risk', message);
  }
  // A warning, not an error: the plugin still works, but its skills have no effect.
  if (skillPaths(manifest).length > 0 && !permissions.includes('agent.prompt.inject')) {
    const message =
      'contributes.skills is declared without "agent.prompt.inject", so the skills are never sent to the agent';
    yield warning('permission.skills-inert', message);
  }
  const local = (net?.domains ?? []).filter(isLocalNetDomain);
  if (local.length > 0) {
    const message = `net.domains admits local or cloud-metadata hosts (${local.join(', ')}); a plugin with net.fetch can reach local services and instance credentials through them`;
    yield warning('net.local-domain', message);
  }
  // The first column completes the code of the finding, as in "permission.tools-missing". The
  // panel is a single path and is wrapped in a list, so that isFilledList can judge all three rows
  // alike; without a panel the value stays falsy.
  const needs = [
    ['tools', 'contributes.agentTools', contributes?.agentTools, 'agent.tool.register'],
    ['panel', 'ui.panel', ui?.panel && [ui.panel], 'ui.panel'],
    ['views', 'contributes.views', contributes?.views, 'ui.view'],
  ] as const;
  // The reverse of the "views" row above. It has to be told here, since PERMISSION_API_HINTS has
  // no entry for "ui.view" and apiFindings therefore passes over it.
  if (permissions.includes('ui.view') && !isFilledList(contributes?.views)) {
    const message =
      'permission "ui.view" is declared, but no view: contributes.views lists them, as in [{ "id": "notes", "title": "Notes", "entry": "view/index.html" }]';
    yield warning('permission.unused', message);
  }
  // A contribution that is present without its permission is an error; a row whose list is empty
  // or absent asks for nothing.
  for (const [kind, field, entries, permission] of needs) {
    if (!isFilledList(entries) || permissions.includes(permission)) continue;
    yield error(`permission.${kind}-missing`, `${field} requires the "${permission}" permission`);
  }
}

/** Tells of permissions that the main module has no use for, as far as its text shows. */
export function* apiFindings(
  { main, permissions = [], ui, contributes }: PluginManifest,
  code: string,
): Generator<Finding> {
  // The caller passes an empty text when the program can't be read. Without this line each
  // permission with hints could be called unused, on top of the error about the missing program.
  if (code === '') return;
  const hasPage = Boolean(ui?.panel) || isFilledList(contributes?.views);
  // Unknown and legacy names have had their finding in nameFinding already. Leaving them out also
  // narrows the type for the lookup in the table.
  for (const permission of permissions.filter(isPluginPermission)) {
    // The manifest's shortcuts need it, too.
    const isShortcut = permission === 'keyboard.globalShortcut';
    if (isShortcut && isFilledList(contributes?.globalShortcuts)) continue;
    // A page's own text isn't read, so a plugin with a panel or a view gets the benefit of the
    // doubt for calls that pages can make: "fs.read" beside a view isn't reported.
    const mayBeOfPage = (name: HostApiName) =>
      hasPage && isPageApi(name) && hostApiFacts(name).permission === permission;
    const names = PERMISSION_API_HINTS[permission];
    // A plain search in the text, where one name is enough: "wexa.fs.writeText()" contains
    // "fs.writeText". A mention in a comment counts as well. Permissions without hints can't be
    // judged and are skipped.
    if (!names || names.some((name) => code.includes(name) || mayBeOfPage(name))) continue;
    const message = `permission "${permission}" is declared but ${main} never calls ${names.join(' / ')}`;
    yield warning('permission.unused', message);
  }
}
