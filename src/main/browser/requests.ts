/*
 * Registers the IPC handlers that hand the window's requests to the browser host. Navigation and
 * page actions fail with `UNAVAILABLE` while the browser plugin is not among the contributions;
 * the other requests are answered without that error.
 */
import type { Contributions } from '#main/contributions';
import type { IpcRegistrar } from '#main/core';
import { CodedError } from '#shared/errors';
import { BROWSER_PLUGIN_ID } from '#shared/plugins';
import { trimmed } from '#shared/values';
import type { BrowserHost } from './host.ts';

export interface BrowserIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  contributions: Pick<Contributions, 'find'>;
  browserHost: BrowserHost;
  safeOpenExternal(url: unknown): Promise<void>;
}

const ACTIONS = ['back', 'forward', 'reload', 'stop'] as const;

/** Registers what the window itself asks of the browser; the rest is asked by its plugin. */
export function registerBrowserIpc(options: BrowserIpcOptions): void {
  const { registrar, browserHost } = options;
  // Looked up anew at each request, so a plugin that is switched on or off later counts without
  // registering again.
  const isLoaded = () => options.contributions.find('plugins', BROWSER_PLUGIN_ID) !== undefined;
  const requireLoaded = () => {
    if (!isLoaded()) throw new CodedError('UNAVAILABLE', 'Browser plugin is disabled');
  };

  registrar.handle('browserNavigate', ({ url, sessionId }) => {
    requireLoaded();
    const session = trimmed(sessionId);
    return browserHost.navigate({ url: String(url ?? '') }, session ? { sessionId: session } : {});
  });
  registrar.handle('browserAction', ({ action }) => {
    requireLoaded();
    // An action that is not on the list reaches no page, yet is answered with `ok` like a known
    // one.
    const known = ACTIONS.find((one) => one === action);
    if (known) browserHost.action(known, {});
    return { ok: true };
  });
  registrar.handle('browserSetVisible', ({ visible }) => {
    // Does not throw without the plugin but hides the page, and only a literal `true` shows it.
    browserHost.setGuestVisible(BROWSER_PLUGIN_ID, isLoaded() && visible === true);
    return { ok: true };
  });
  registrar.handle('browserOpenExternal', async ({ url }) => {
    // A blank or missing address leaves the choice of what to open to the browser host.
    await (trimmed(url) ? options.safeOpenExternal(url) : browserHost.openExternal({}));
    return { ok: true };
  });
  registrar.handle('browserSetBounds', () => ({ ok: true }));
  registrar.handle('browserGetState', () => browserHost.getState({}));
}
