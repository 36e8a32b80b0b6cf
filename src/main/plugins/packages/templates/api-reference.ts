import { type HostApiName, hostApiFacts, hostApiNames } from '#shared/plugins';

/** Calls that nothing answers yet, or that `wexa` does by itself. */
type Untold = `audio.${string}` | 'bus.unsubscribe';

/**
 * The arguments of each call, under the names that pages use, too, and what it answers when that says
 * more than that it was done.
 */
const CALLS: Readonly<
  Record<Exclude<HostApiName, Untold>, string | readonly [given: string, answer: string]>
> = {
  'commands.register': '{ id, title, keywords, run() }',
  'commands.unregister': 'id',
  'agent.registerTool': '{ name, description, risk, schema, execute(args, context) }',
  'agent.unregisterTool': 'name',
  'speech.registerAdapter': '{ protocol, label, roles, handle(job) }',
  'speech.unregisterAdapter': 'protocol',
  'project.create': ['{ path }', '{ projectId, path, name }'],
  'models.list': [
    '',
    '[{ key, label, providerName, isDefault, supportsReasoning, thinkingLevels }]',
  ],
  'session.getLlmContext': ['', '{ sessionId, modelKey, messages, truncated }'],
  'session.list': ['{ source }', '{ sessions }'],
  'session.get': ['{ sessionId }', '{ session }'],
  'session.listMessages': ['{ sessionId, cursor, limit }', '{ messages, nextCursor }'],
  'session.rename': ['{ sessionId, title }', '{ updated }'],
  'session.delete': ['{ sessionId }', '{ deleted }'],
  'session.import': [
    '{ source, title, externalId, createdAt, updatedAt, messages }',
    '{ imported, sessionId }',
  ],
  'session.importBatch': ['{ source, sessions }', '{ imported, sessions }'],
  'usage.listTurns': [
    '{ fromMs, toMs, sessionId, projectId, cursor, limit }',
    '{ turns, nextCursor }',
  ],
  'agent.complete': [
    '{ modelKey, system, messages, thinkingLevel, includeSessionContext }',
    '{ text, modelKey, usage }',
  ],
  'keyboard.registerGlobalShortcut': ['{ id, accelerator, command }', '{ registered, error }'],
  'keyboard.unregisterGlobalShortcut': ['id', '{ ok }'],
  'keyboard.listGlobalShortcuts': ['', '[{ id, accelerator, command }]'],
  'net.websocket.connect': ['{ url, headers, protocols }', '{ socketId }'],
  'net.websocket.send': '{ socketId, data }',
  'net.websocket.close': '{ socketId, code, reason }',
  'app.getVersion': ['', 'text'],
  'app.getLocale': ['', 'text'],
  'app.getAppearance': ['', '{ theme, base, palette, locale }'],
  'app.setTheme': 'themeId',
  'themes.upsert': '{ id, label, base, css }',
  'themes.remove': 'themeId',
  'themes.list': ['', '[{ id, themeId, label, base }]'],
  'themes.setVariables': 'themeId, values',
  'plugin.getSettings': ['', '{ [key]: value }'],
  'plugin.setSettings': 'changes',
  'plugin.getDataPath': ['', 'path'],
  'ui.openPanel': '{ title }',
  'ui.closePanel': '',
  'ui.showToast': 'message, level',
  'ui.notify': '{ title, body }',
  'ui.getNotificationPermission': ['', 'text'],
  'ui.requestNotificationPermission': ['', 'text'],
  'ui.showNativeNotification': ['{ title, body }', '{ shown, permission }'],
  'desktop.listOperations': ['', '[{ id, description, risk }]'],
  'desktop.invoke': ['{ operation, args, confirm }', 'what the operation answers'],
  'workspace.get': ['', '{ path, name, roots } or null'],
  'fs.readText': ['path', 'text'],
  'fs.stat': ['path', '{ size, mtimeMs }'],
  'fs.readRange': ['path, byteOffset, length', '{ bytes, totalSize }'],
  'fs.readPreview': ['path', '{ kind, content, dataUrl, size }'],
  'fs.openDefault': 'path',
  'fs.reveal': 'path',
  'fs.list': ['path', '[{ name, path, isDirectory, size, mtimeMs }]'],
  'fs.glob': ['pattern', '[path]'],
  'fs.requestDirectory': ['', '{ path, name } or null'],
  'fs.writeText': 'path, content',
  'fs.remove': 'path',
  'clipboard.readText': ['', 'text'],
  'clipboard.getHistory': ['', '[{ type, text, data, capturedAt }]'],
  'clipboard.writeText': 'text',
  'shell.openExternal': 'url',
  'net.fetch': ['{ url, method, headers, body, timeoutMs }', '{ status, headers, bodyText }'],
  'bus.publish': ['topic, payload', '{ delivered }'],
  'bus.subscribe': ['pattern, handler', 'a function that ends it'],
  'browser.navigate': ['{ url }', '{ url, title, isLoading, loadError }'],
  'browser.action': '{ action }',
  'browser.setBounds': '{ x, y, width, height }',
  'browser.setVisible': '{ visible }',
  'browser.getState': ['', '{ url, title, isLoading, loadError }'],
  'browser.openExternal': '',
  'browser.snapshot': ['', '{ tree, url, title }'],
  'browser.screenshot': ['{ fullPage }', '{ mimeType, data }'],
  'browser.click': ['{ uid }', "the element's name"],
  'browser.fill': ['{ uid, text }', "the element's name"],
  'browser.evaluate': ['{ expression }', 'the value'],
  'browser.console': ['{ limit }', '{ messages }'],
  'browser.cdp': ['{ method, params }', 'the result'],
};

const isTold = (name: HostApiName): name is keyof typeof CALLS => Object.hasOwn(CALLS, name);

/** One line a part of `wexa`: its calls, and behind them the permission that they need. */
export function apiLines(): string[] {
  const families = Map.groupBy(hostApiNames.filter(isTold), (name) => name.split('.', 1)[0]);
  return [...families].map(([family, names]) => {
    const groups = Map.groupBy(names, (name) => hostApiFacts(name).permission);
    const told = [...groups].map(([permission, members]) => {
      const calls = members.map((name) => {
        const [given, answer] = [CALLS[name]].flat();
        const call = `\`${name.slice(`${family}.`.length)}(${given})\``;
        return answer ? `${call} → \`${answer}\`` : call;
      });
      return `${calls.join(', ')}${permission ? ` (${permission})` : ''}`;
    });
    return `\`wexa.${family}\`: ${told.join('; ')}`;
  });
}
