import { type HostApiName, hostApiFacts, hostApiNames } from '#shared/plugins';

/** Calls that nothing answers yet, or that `wexa` does by itself. */
type Untold = `audio.${string}` | 'bus.unsubscribe';

/** The arguments of each call, under the names that pages use, too. */
const ARGUMENTS: Readonly<Record<Exclude<HostApiName, Untold>, string>> = {
  'commands.register': '{ id, title, keywords, run() }',
  'commands.unregister': 'id',
  'agent.registerTool': '{ name, description, risk, schema, execute(args, context) }',
  'agent.unregisterTool': 'name',
  'speech.registerAdapter': '{ protocol, label, roles, handle(job) }',
  'speech.unregisterAdapter': 'protocol',
  'project.create': '{ path }',
  'models.list': '',
  'session.getLlmContext': '',
  'session.list': '{ source }',
  'session.get': '{ sessionId }',
  'session.listMessages': '{ sessionId, cursor, limit }',
  'session.rename': '{ sessionId, title }',
  'session.delete': '{ sessionId }',
  'session.import': '{ source, title, externalId, createdAt, updatedAt, messages }',
  'session.importBatch': '{ source, sessions }',
  'usage.listTurns': '{ fromMs, toMs, sessionId, projectId, cursor, limit }',
  'agent.complete': '{ modelKey, system, messages, thinkingLevel, includeSessionContext }',
  'keyboard.registerGlobalShortcut': '{ id, accelerator, command }',
  'keyboard.unregisterGlobalShortcut': 'id',
  'keyboard.listGlobalShortcuts': '',
  'net.websocket.connect': '{ url, headers, protocols }',
  'net.websocket.send': '{ socketId, data }',
  'net.websocket.close': '{ socketId, code, reason }',
  'app.getVersion': '',
  'app.getLocale': '',
  'app.getAppearance': '',
  'app.setTheme': 'themeId',
  'themes.upsert': '{ id, label, base, css }',
  'themes.remove': 'themeId',
  'themes.list': '',
  'themes.setVariables': 'themeId, values',
  'plugin.getSettings': '',
  'plugin.setSettings': 'changes',
  'plugin.getDataPath': '',
  'ui.openPanel': '{ title }',
  'ui.closePanel': '',
  'ui.showToast': 'message, level',
  'ui.notify': '{ title, body }',
  'ui.getNotificationPermission': '',
  'ui.requestNotificationPermission': '',
  'ui.showNativeNotification': '{ title, body }',
  'desktop.listOperations': '',
  'desktop.invoke': '{ operation, args, confirm }',
  'workspace.get': '',
  'fs.readText': 'path',
  'fs.stat': 'path',
  'fs.readRange': 'path, byteOffset, length',
  'fs.readPreview': 'path',
  'fs.openDefault': 'path',
  'fs.reveal': 'path',
  'fs.list': 'path',
  'fs.glob': 'pattern',
  'fs.requestDirectory': '',
  'fs.writeText': 'path, content',
  'fs.remove': 'path',
  'clipboard.readText': '',
  'clipboard.getHistory': '',
  'clipboard.writeText': 'text',
  'shell.openExternal': 'url',
  'net.fetch': '{ url, method, headers, body, timeoutMs }',
  'bus.publish': 'topic, payload',
  'bus.subscribe': 'pattern, handler',
  'browser.navigate': '{ url }',
  'browser.action': '{ action }',
  'browser.setBounds': '{ x, y, width, height }',
  'browser.setVisible': '{ visible }',
  'browser.getState': '',
  'browser.openExternal': '',
  'browser.snapshot': '',
  'browser.screenshot': '{ fullPage }',
  'browser.click': '{ uid }',
  'browser.fill': '{ uid, text }',
  'browser.evaluate': '{ expression }',
  'browser.console': '{ limit }',
  'browser.cdp': '{ method, params }',
};

const isTold = (name: HostApiName): name is keyof typeof ARGUMENTS =>
  Object.hasOwn(ARGUMENTS, name);

/** One line a part of `wexa`: its calls, and behind them the permission that they need. */
export function apiLines(): string[] {
  const families = Map.groupBy(hostApiNames.filter(isTold), (name) => name.split('.', 1)[0]);
  return [...families].map(([family, names]) => {
    const groups = Map.groupBy(names, (name) => hostApiFacts(name).permission);
    const told = [...groups].map(([permission, members]) => {
      const calls = members.map(
        (name) => `\`${name.slice(`${family}.`.length)}(${ARGUMENTS[name]})\``,
      );
      return `${calls.join(', ')}${permission ? ` (${permission})` : ''}`;
    });
    return `\`wexa.${family}\`: ${told.join('; ')}`;
  });
}
