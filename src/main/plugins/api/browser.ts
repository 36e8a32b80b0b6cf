import type { BrowserState } from '#shared/ipc';
import { BROWSER_PLUGIN_ID } from '#shared/plugins';
import { record, textOf } from '#shared/values';
import type { Handlers, HostCall } from './handler.ts';

/**
 * A tab of the built-in browser. Without a tab's id, the one that the session has last shown is meant;
 * without a session, the page that is on screen.
 */
export interface BrowserTab {
  sessionId?: string;
  tabId?: string;
}

const ACTIONS = ['back', 'forward', 'reload', 'stop'] as const;

/** The built-in browser, as plugins may use it. */
export interface PluginBrowser {
  /** Null when nothing came of it; `getState` tells why. A session without a page gets one. */
  navigate(to: { url?: string; path?: string }, tab: BrowserTab): Promise<BrowserState | null>;
  action(action: (typeof ACTIONS)[number], tab: BrowserTab): void;
  openExternal(tab: BrowserTab): Promise<void>;
  getState(tab: BrowserTab): BrowserState | null;
  /** Places the page within the plugin's docked view, and answers its real place. */
  setGuestHole(pluginId: string, hole: unknown): unknown;
  setGuestVisible(pluginId: string, isVisible: boolean): void;
  snapshot(tab: BrowserTab): Promise<{ tree: string; url: string; title: string }>;
  /** The session's folder keeps the picture, too. */
  screenshot(
    options: { fullPage: boolean },
    tab: BrowserTab,
  ): Promise<{ mimeType: string; data: string; path?: string }>;
  /** By the marks of the last snapshot. Answers the element's name. */
  click(uid: string, tab: BrowserTab): Promise<string>;
  fill(uid: string, text: string, tab: BrowserTab): Promise<string>;
  evaluate(expression: string, tab: BrowserTab): Promise<unknown>;
  console(limit: number | undefined, tab: BrowserTab): Promise<{ messages: unknown[] }>;
  cdpCommand(method: string, params: unknown, tab: BrowserTab): Promise<unknown>;
}

/** The agent works in the pages of its own session, whatever the user looks at meanwhile. */
function tabOf({ run, page, tool }: HostCall, given?: unknown): BrowserTab {
  const { sessionId, tabId } = record(given) ?? {};
  // This plugin draws the browser's tabs. No other may choose one.
  const isChosen = page && run.id === BROWSER_PLUGIN_ID;
  if (isChosen && typeof sessionId === 'string' && typeof tabId === 'string') {
    return { sessionId, tabId };
  }
  return tool?.sessionId ? { sessionId: tool.sessionId } : {};
}

/** Arguments come by themselves, or all as members of one object. */
function read<Name extends string>(names: readonly Name[], args: unknown[]): Record<Name, unknown> {
  const fields = record(args[0]);
  const entries = names.map((name, index) => [name, fields ? fields[name] : args[index]]);
  return Object.fromEntries(entries);
}

/** Hands the calls of plugins on to the browser. */
export function createBrowserHandlers(browser: PluginBrowser): Handlers<'browser'> {
  return {
    async 'browser.navigate'(call, given) {
      const { url, path } = record(given) ?? {};
      const target = {
        ...(typeof url === 'string' && { url }),
        ...(typeof path === 'string' && { path }),
      };
      const state = await browser.navigate(target, tabOf(call, given));
      call.audit({ ok: true });
      return state;
    },
    'browser.action'(call, ...args) {
      const { action } = read(['action'], args);
      const known = ACTIONS.find((one) => one === action);
      if (known) browser.action(known, tabOf(call, args[0]));
    },
    async 'browser.openExternal'(call, given) {
      await browser.openExternal(tabOf(call, given));
      call.audit({ ok: true });
    },
    'browser.getState': (call, given) => browser.getState(tabOf(call, given)),
    'browser.setBounds': ({ run }, hole) => browser.setGuestHole(run.id, hole),
    'browser.setVisible': ({ run }, ...args) =>
      browser.setGuestVisible(run.id, read(['visible'], args).visible === true),
    'browser.snapshot': (call) => browser.snapshot(tabOf(call)),
    'browser.screenshot': (call, given) =>
      browser.screenshot({ fullPage: record(given)?.fullPage === true }, tabOf(call)),
    'browser.click': (call, ...args) => browser.click(textOf(read(['uid'], args).uid), tabOf(call)),
    'browser.fill'(call, ...args) {
      const { uid, text } = read(['uid', 'text'], args);
      return browser.fill(textOf(uid), textOf(text), tabOf(call));
    },
    'browser.console'(call, ...args) {
      const { limit } = read(['limit'], args);
      return browser.console(typeof limit === 'number' ? limit : undefined, tabOf(call));
    },
    // These two can do anything in a page, so the log has them also when they fail.
    'browser.evaluate'(call, ...args) {
      call.audit({ ok: true });
      return browser.evaluate(textOf(read(['expression'], args).expression), tabOf(call));
    },
    'browser.cdp'(call, ...args) {
      const { method, params } = read(['method', 'params'], args);
      call.audit({ ok: true, method: textOf(method) });
      return browser.cdpCommand(textOf(method), params, tabOf(call));
    },
  };
}
