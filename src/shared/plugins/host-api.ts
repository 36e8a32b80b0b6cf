/*
 * Holds one constant table from the name of a call to its facts, and derives the rest from it: the
 * union of names, the list of names, the guards and the lookup. A name that comes in as a plain
 * string has to pass `isHostApiName` before `hostApiFacts` takes it; `isPageApi` does both steps
 * and then asks for `pages`. The lookup returns the wide `HostApiFacts`, so that a fact can be
 * read from an entry that lacks it, as undefined. Nothing here enforces a permission or makes a
 * call.
 */
import type { PluginPermission } from './permissions.ts';

/**
 * A fact that is left out means no, so `{}` is a full entry: a call without a permission, closed
 * to pages, answered by a service and listed for plugins. The flags have the type `true` and not
 * `boolean` because `HostApiWith` looks only at whether the key is there. An entry with `pages:
 * false` would count as a page call for the types, while `isPageApi` would refuse it at run time.
 */
interface HostApiFacts {
  /** Without it, every plugin may call. Some arguments need a second one. */
  permission?: PluginPermission;
  /** The plugin's pages may call it, too, as a channel of the same name. */
  pages?: true;
  /** The runtime answers from its own lists; all others are services of the application. */
  inline?: true;
  /** The call is not in the list for plugins: only the plugin's process uses it. */
  unlisted?: true;
}

/**
 * Everything that a plugin's code can ask of the application. "fs.readText" is the member `readText`
 * of `wexa.fs`.
 */
export const HOST_API = {
  'commands.register': { inline: true, unlisted: true },
  'commands.unregister': { inline: true, unlisted: true },
  'agent.registerTool': { permission: 'agent.tool.register', inline: true, unlisted: true },
  'agent.unregisterTool': { inline: true, unlisted: true },
  'speech.registerAdapter': { permission: 'speech.adapter.register', inline: true, unlisted: true },
  'speech.unregisterAdapter': { inline: true, unlisted: true },
  'project.create': { permission: 'project.create', inline: true, unlisted: true },

  'models.list': { permission: 'models.list', inline: true, pages: true },
  'session.getLlmContext': { permission: 'session.read', inline: true },
  'session.list': { permission: 'session.read.own', inline: true },
  'session.get': { permission: 'session.read.own', inline: true },
  'session.listMessages': { permission: 'session.read.own', inline: true },
  'session.rename': { permission: 'session.update.own', inline: true },
  'session.delete': { permission: 'session.delete.own', inline: true },
  'session.import': { permission: 'session.import', inline: true },
  'session.importBatch': { permission: 'session.import', inline: true },
  'usage.listTurns': { permission: 'usage.read', inline: true },
  'agent.complete': { permission: 'agent.complete', inline: true },
  'keyboard.registerGlobalShortcut': { permission: 'keyboard.globalShortcut', inline: true },
  'keyboard.unregisterGlobalShortcut': { permission: 'keyboard.globalShortcut', inline: true },
  'keyboard.listGlobalShortcuts': { permission: 'keyboard.globalShortcut', inline: true },
  'net.websocket.connect': { permission: 'net.websocket', inline: true },
  'net.websocket.send': { permission: 'net.websocket', inline: true },
  'net.websocket.close': { permission: 'net.websocket', inline: true },

  'app.getVersion': {},
  'app.getLocale': {},
  'app.getAppearance': { pages: true },
  'app.setTheme': { permission: 'ui.theme', pages: true },
  'themes.upsert': { permission: 'ui.theme', pages: true },
  'themes.remove': { permission: 'ui.theme', pages: true },
  'themes.list': { permission: 'ui.theme', pages: true },
  'themes.setVariables': { permission: 'ui.theme', pages: true },
  'plugin.getSettings': { pages: true },
  'plugin.setSettings': {},
  'plugin.getDataPath': {},
  'ui.openPanel': { permission: 'ui.panel' },
  'ui.closePanel': { pages: true },
  'ui.showToast': { pages: true },
  'ui.notify': { permission: 'notify', pages: true },
  'ui.getNotificationPermission': { permission: 'notify', pages: true },
  'ui.requestNotificationPermission': { permission: 'notify', pages: true },
  'ui.showNativeNotification': { permission: 'notify', pages: true },
  'desktop.listOperations': { permission: 'desktop.control' },
  'desktop.invoke': { permission: 'desktop.control' },
  'workspace.get': { pages: true },
  'fs.readText': { permission: 'fs.read', pages: true },
  'fs.stat': { permission: 'fs.read', pages: true },
  'fs.readRange': { permission: 'fs.read', pages: true },
  'fs.readPreview': { permission: 'fs.read', pages: true },
  'fs.openDefault': { permission: 'fs.read', pages: true },
  'fs.reveal': { permission: 'fs.read', pages: true },
  'fs.list': { permission: 'fs.read', pages: true },
  'fs.glob': { permission: 'fs.read', pages: true },
  'fs.requestDirectory': { permission: 'fs.read', pages: true },
  'fs.writeText': { permission: 'fs.write', pages: true },
  'fs.remove': { permission: 'fs.delete' },
  'clipboard.readText': { permission: 'clipboard.read', pages: true },
  'clipboard.getHistory': { permission: 'clipboard.read', pages: true },
  'clipboard.writeText': { permission: 'clipboard.write', pages: true },
  'shell.openExternal': { permission: 'shell.openExternal', pages: true },
  'net.fetch': { permission: 'net.fetch', pages: true },
  'bus.publish': { permission: 'bus.publish' },
  'bus.subscribe': { permission: 'bus.subscribe' },
  'bus.unsubscribe': {},
  'browser.navigate': { permission: 'browser.cdp', pages: true },
  'browser.action': { permission: 'browser.cdp', pages: true },
  'browser.setBounds': { permission: 'browser.cdp', pages: true },
  'browser.setVisible': { permission: 'browser.cdp', pages: true },
  'browser.getState': { permission: 'browser.cdp', pages: true },
  'browser.openExternal': { permission: 'browser.cdp', pages: true },
  'browser.snapshot': { permission: 'browser.cdp', pages: true },
  'browser.screenshot': { permission: 'browser.cdp', pages: true },
  'browser.click': { permission: 'browser.cdp', pages: true },
  'browser.fill': { permission: 'browser.cdp', pages: true },
  'browser.evaluate': { permission: 'browser.cdp', pages: true },
  'browser.console': { permission: 'browser.cdp', pages: true },
  'browser.cdp': { permission: 'browser.cdp', pages: true },

  // The gate lets these pass, and then they are refused: no device can be reached yet.
  'audio.getInputDevices': { permission: 'audio.capture.background' },
  'audio.openInput': { permission: 'audio.capture.background' },
  'audio.closeInput': { permission: 'audio.capture.background' },
  'audio.getCaptureState': { permission: 'audio.capture.background' },
  'audio.onInputFrame': { permission: 'audio.capture.background' },
  'audio.offInputFrame': { permission: 'audio.capture.background' },
  'audio.openOutput': { permission: 'audio.playback.background' },
  'audio.writeOutput': { permission: 'audio.playback.background' },
  'audio.stopOutput': { permission: 'audio.playback.background' },
  'audio.closeOutput': { permission: 'audio.playback.background' },
} as const satisfies Record<string, HostApiFacts>;

/**
 * The names stay literal because the table is checked with `satisfies`. Annotated as a
 * `Record<string, HostApiFacts>` it would have `string` for its keys, and a mistyped name would
 * compile. A new entry in the table joins this union by itself.
 */
export type HostApiName = keyof typeof HOST_API;
/**
 * The names whose entries have a certain fact. Each name is mapped to itself or to `never`, and
 * the index at the end makes a union of the results, in which `never` vanishes. For 'pages',
 * "fs.readText" stays and "fs.remove" goes. Given a union of facts, it takes the names that have
 * at least one of them: 'pages' | 'inline' brings both "fs.stat" and "session.list".
 */
export type HostApiWith<Fact extends keyof HostApiFacts> = {
  /**
   * This asks the entry's own literal type, which has just the keys written in the table. `keyof
   * HostApiFacts` would contain the optional keys, too, and every name would pass.
   */
  [Name in HostApiName]: Fact extends keyof (typeof HOST_API)[Name] ? Name : never;
}[HostApiName];

/**
 * Only own keys count. With `in`, or a plain index, inherited names such as "toString" would be
 * taken for calls. The comparison is exact, capitals included.
 */
export const isHostApiName = (name: string): name is HostApiName => Object.hasOwn(HOST_API, name);

/** The facts of a name, whichever of them it has. */
export const hostApiFacts = (name: HostApiName): HostApiFacts => HOST_API[name];

/**
 * In the order of the table, and made once when the module loads. Each key passes the filter,
 * which is there for the type: `Object.keys` gives `string[]`, and the guard narrows it without a
 * cast. Names marked `unlisted` are among them, so whoever builds the list for plugins from this
 * has to look at the facts as well.
 */
export const hostApiNames = Object.keys(HOST_API).filter(isHostApiName);

/** Whether a page may call it. All other channels of pages go to the plugin's own code. */
export const isPageApi = (name: string): name is HostApiWith<'pages'> =>
  isHostApiName(name) && hostApiFacts(name).pages === true;
