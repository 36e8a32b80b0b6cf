import { describe, expect, it } from 'vitest';
import { resolvePluginLocalizedString, validateManifest } from './index.ts';
import { isValidShortcutShape } from './validate-contributions.ts';

const scenic = { en: '', 'zh-CN': '' };
const good = {
  id: 'acme.notes',
  name: 'Notes',
  version: '1.0.0',
  main: 'dist/main.js',
  schemaVersion: 0,
  author: { name: 'Mette' },
  i18n: { de: { name: 'Notizen' } },
  ui: { title: '', panel: 'panel.html', shape: 'widget' },
  permissions: [
    'agent.extension',
    'provider.register',
    'keyboard.globalShortcut',
    'ui.window.appearance',
    'fs.write.workspace',
  ],
  net: { domains: ['api.example.com'] },
  fs: { write: { scope: ['out/**'] } },
  contributes: {
    commands: [{ id: 'open', title: 'Open' }],
    globalShortcuts: [{ id: 'a.b', command: 'open', default: 'Mod+Shift+H' }],
    settings: [
      { key: 'size', title: 'Size', type: 'select', enum: [{ label: 'Big', value: 2 }] },
      { key: 'keys', title: 'Keys', type: 'shortcut', command: 'open' },
    ],
    skills: ['a.md', { path: 'b.md' }],
    agentExtensions: ['ext/index.mts'],
    providers: [{ id: 'p', name: 'P', models: [{ id: 'm1', maxTokens: 10 }] }],
    themes: [
      {
        id: 'dusk',
        path: 'dusk.css',
        assets: ['img/a.png', '/home/m/b.webp'],
        variables: [{ name: '--blur', type: 'length', unit: 'px', min: 0, max: 9, default: 1 }],
      },
    ],
    scenicThemes: {
      id: 's',
      label: scenic,
      description: scenic,
      icon: 'palette',
      themes: [{ themeId: 'dusk', label: scenic, description: scenic, previewAsset: 'img/a.png' }],
    },
    windowAppearance: { backgroundColor: { dark: '#112233' } },
    views: [{ id: 'list', title: { en: 'List', 'zh-CN': '列表' }, entry: 'list.html', order: 2 }],
    sessionSources: [{ id: 'import.legacy' }],
    mcpServers: [{ id: 'fs', transport: 'stdio', command: 'npx' }],
    services: [{ id: 'watch' }],
    bus: { publish: ['chat.message'], subscribe: ['chat.*'] },
  },
};

/** The good manifest with one value changed, or taken away when it is undefined. */
function changed(path: string, value: unknown): unknown {
  const manifest = structuredClone(good);
  const keys = path.split('.');
  const last = keys.pop() ?? '';
  const parent = keys.reduce<unknown>((inner, key) => Reflect.get(Object(inner), key), manifest);
  Reflect.set(Object(parent), last, value);
  return JSON.parse(JSON.stringify(manifest));
}

it('answers a sound manifest as it came, with all that it does not know', () => {
  const manifest = { ...good, engines: { x: 1 } };
  expect(validateManifest(manifest)).toEqual({ ok: true, manifest });
  const result = validateManifest(manifest);
  expect(result.ok && result.manifest).toBe(manifest);
});

it.each([null, 'text', undefined])('refuses %j as a manifest', (raw) => {
  expect(validateManifest(raw)).toEqual({ ok: false, error: 'manifest must be an object' });
});

describe('a manifest', () => {
  it.each([
    ['id', '', 'manifest.id is required'],
    ['id', '..', 'manifest.id must not consist of dots'],
    ['main', '../outside.js', 'manifest.main must not contain ".."'],
    ['main', 'C:\\x.js', 'manifest.main must not be an absolute path'],
    ['schemaVersion', '1', 'manifest.schemaVersion is required'],
    ['enabledByDefault', null, 'manifest.enabledByDefault must be a boolean'],
    ['author', ' ', 'manifest.author must not be empty'],
    ['author', [], 'manifest.author must be a string or { name, email?, url? }'],
    ['author.name', 1, 'manifest.author.name is required'],
    ['author.url', 1, 'manifest.author.url must be a string'],
    ['homepage', '', 'manifest.homepage must be a non-empty string'],
    [
      'i18n',
      [],
      'manifest.i18n must be an object of locale → { name?, description?, safetyNotes? }',
    ],
    ['i18n.de', null, 'manifest.i18n.de must be an object'],
    ['i18n.de.safetyNotes', 1, 'manifest.i18n.de.safetyNotes must be a string'],
    ['ui', null, 'manifest.ui must be an object'],
    ['ui.title', 1, 'manifest.ui.title must be a string or { en, "zh-CN" }'],
    ['ui.title', { en: 'a' }, 'manifest.ui.title.zh-CN is required for localized titles'],
    ['ui.panel', '/x.html', 'manifest.ui.panel must not be an absolute path'],
    ['ui.shape', 'window', 'manifest.ui.shape must be "panel" or "widget"'],
    ['permissions', 'fs.read', 'manifest.permissions must be an array of strings'],
    [
      'permissions',
      ['provider.register', 'ui.window.appearance', 'keyboard.globalShortcut'],
      'contributes.agentExtensions requires the agent.extension permission',
    ],
    ['net', null, 'manifest.net must be an object'],
    ['net.domains', null, 'manifest.net.domains must be an array'],
    ['fs.read', {}, 'manifest.fs.read needs the fs.read permission'],
    ['fs.write.root', 'home', 'manifest.fs.write.root must be "workspace" or "userSelected"'],
    ['contributes', null, 'manifest.contributes must be an object'],
  ])('with %s as %j: %s', (path, value, error) => {
    expect(validateManifest(changed(path, value))).toEqual({ ok: false, error });
  });
});

describe('what a manifest contributes', () => {
  const command = { id: 'a', title: 'A' };
  const card = good.contributes.scenicThemes.themes[0];
  const model = { id: 'm1' };

  it.each([
    ['commands', {}, 'contributes.commands must be an array'],
    ['commands', [1], 'contributes.commands entries must be objects'],
    ['commands', [[]], 'contributes.commands entries need an id'],
    ['commands', [{ id: { toString: 1 } }], 'contributes.commands entries need an id'],
    ['commands', [{ id: 'a' }], 'command "a" requires a title'],
    ['commands', [command, { ...command, id: ' a' }, command], 'duplicate command id "a"'],
    ['globalShortcuts', Array(9).fill(1), 'contributes.globalShortcuts is limited to 8 entries'],
    [
      'globalShortcuts.0.command',
      'close',
      'global shortcut "a.b" references an undeclared command',
    ],
    ['globalShortcuts.0.default', 'Cmd+K', 'global shortcut "a.b" has an invalid default'],
    ['settings', 'notes', 'contributes.settings must be an array'],
    ['settings.0.type', 'toString', 'setting "size" has an unsupported type'],
    ['settings.0.secret', true, 'setting "size" cannot be secret in this release'],
    ['settings.0.enum.0.value', null, 'select setting "size" has an invalid enum option'],
    ['settings.1.scope', 'all', 'setting "keys" only supports the plugin shortcut scope'],
    ['settings.1.command', ' ', 'shortcut setting "keys" requires a command'],
    ['skills.1.path', '../b.md', 'contributes.skills path must not contain ".."'],
    ['skills.0', {}, 'contributes.skills entries need a path'],
    [
      'agentExtensions.0',
      'ext/index.cjs',
      'contributes.agentExtensions entries must be .ts or .js files',
    ],
    ['providers.0.baseUrl', 'ftp://a', 'provider "p" baseUrl must be an http(s) URL'],
    ['providers.0.apiStyle', 'openai', 'provider "p" has unsupported apiStyle openai'],
    [
      'providers.0.oauth',
      null,
      'provider "p" declares oauth; plugin OAuth providers are not supported in this release',
    ],
    ['providers.0.models', [], 'provider "p" declares 1 to 64 models'],
    ['providers.0.models', [model, { id: ' m1' }], 'provider "p" declares model m1 twice'],
    [
      'providers.0.models.0.maxTokens',
      0,
      'provider "p" model m1 maxTokens must be a positive integer',
    ],
    ['themes.0.path', 'theme.CSS', 'theme "dusk" path must be a .css file'],
    [
      'themes.0.assets.0',
      'a/../b.png',
      'theme "dusk" asset must be a package-relative or absolute png/jpg/jpeg/webp/avif/svg/woff2 path',
    ],
    ['themes.0.assets.1', './img/a.png', 'theme "dusk" declares "./img/a.png" twice'],
    ['themes.0.variables.0.max', undefined, 'theme "dusk" has an invalid variable declaration'],
    ['scenicThemes.label', 'a', 'contributes.scenicThemes requires a localized label'],
    [
      'scenicThemes.themes',
      Array(13).fill(card),
      'contributes.scenicThemes themes must contain 1 to 12 cards',
    ],
    ['scenicThemes.themes.1', card, 'contributes.scenicThemes duplicates themeId "dusk"'],
    [
      'windowAppearance.backgroundColor.dark',
      'black',
      'contributes.windowAppearance.backgroundColor.dark must be #rrggbb or #rrggbbaa',
    ],
    ['views.0.id', 'a.b', 'contributes.views id must match [a-zA-Z][a-zA-Z0-9_-]{0,63}'],
    ['views.0.title', undefined, 'view "list" requires a title'],
    ['views.0.title', ' ', 'view "list" requires a title'],
    ['views.0.title', { en: 'a' }, 'view "list" title.zh-CN is required for localized titles'],
    ['views.0.order', '2', 'view "list" order must be a number'],
    ['sessionSources.0.label', '', 'session source "import.legacy" label must not be empty'],
    ['mcpServers.0.url', 'https://a.com', 'mcp server "fs" must not set url or headers'],
    ['mcpServers.1', good.contributes.mcpServers[0], 'duplicate mcp server id "fs"'],
    ['services.0.id', '1', 'contributes.services id must match [a-zA-Z][a-zA-Z0-9_-]{0,63}'],
    ['bus', [], 'contributes.bus must be an object'],
    ['bus.publish', ['chat.*'], 'contributes.bus.publish topic "chat.*" is not a valid topic'],
    ['bus.subscribe', [7], 'contributes.bus.subscribe pattern "7" is not valid'],
  ])('with %s as %j: %s', (path, value, error) => {
    expect(validateManifest(changed(`contributes.${path}`, value))).toEqual({ ok: false, error });
  });

  it('may have lists that are null', () => {
    expect(validateManifest(changed('contributes.views', null)).ok).toBe(true);
  });
});

it.each([
  ['Mod+Shift+H', true],
  ['f5', true],
  ['Ctrl++K', true],
  ['K', false],
  ['Ctrl+Shift', false],
  ['Ctrl+enter', false],
  ['Ctrl+Escape', false],
  ['Cmd+K', false],
])('takes %s for keys: %s', (keys, isTaken) => {
  expect(isValidShortcutShape(keys)).toBe(isTaken);
});

it.each([
  ['zh_Hans_SG', '笔记'],
  ['zh', '笔记'],
  ['zh-TW', 'Notes'],
  ['zha', 'Notes'],
  [undefined, 'Notes'],
])('reads a title in %s as %s', (locale, title) => {
  expect(resolvePluginLocalizedString({ en: 'Notes', 'zh-CN': '笔记' }, locale)).toBe(title);
});
