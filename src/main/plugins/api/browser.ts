import type { BrowserState } from '#shared/ipc';
import { record } from '#shared/values';
import type { Handler, Handlers, HostCall } from './handler.ts';
import { refusal } from './refusal.ts';

/** A tab of the built-in browser; without one, the page that is on screen is meant. */
export interface BrowserTab {
  sessionId?: string;
  tabId?: string;
}

const ACTIONS = ['back', 'forward', 'reload', 'stop'] as const;

/** What plugins can do with the built-in browser. */
export interface PluginBrowser {
  /** Null when the page is not on screen yet: then it opens there later. */
  navigate(to: { url?: string; path?: string }, tab: BrowserTab): Promise<BrowserState | null>;
  action(action: (typeof ACTIONS)[number], tab: BrowserTab): void;
  openExternal(tab: BrowserTab): Promise<void>;
  getState(): BrowserState | null;
  /** Where the page shows within the plugin's docked view; answers where it really does. */
  setGuestHole(pluginId: string, hole: unknown): unknown;
  setGuestVisible(pluginId: string, isVisible: boolean): void;
  snapshot(): Promise<{ tree: string; url: string; title: string }>;
  /** The session's folder keeps the picture, too. */
  screenshot(
    options: { fullPage: boolean },
    sessionId: string | undefined,
  ): Promise<{ mimeType: string; data: string; path?: string }>;
  /** By the marks of the last snapshot. */
  click(uid: string): Promise<void>;
  fill(uid: string, text: string): Promise<void>;
  evaluate(expression: string): Promise<unknown>;
  console(limit: number | undefined): { messages: unknown[] };
  cdpCommand(method: string, params: unknown): Promise<unknown>;
}

/** The plugin of our own that draws the browser's tabs: no other may choose one. */
const BROWSER_PLUGIN_ID = 'wexa.browser';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

function tabOf({ run, page }: HostCall, given: unknown): BrowserTab {
  const { sessionId, tabId } = record(given) ?? {};
  const isChosen = page && run.id === BROWSER_PLUGIN_ID;
  return isChosen && typeof sessionId === 'string' && typeof tabId === 'string'
    ? { sessionId, tabId }
    : {};
}

/** Arguments come by themselves, or all as members of one object. */
function read<Name extends string>(names: readonly Name[], args: unknown[]): Record<Name, unknown> {
  const fields = record(args[0]);
  const entries = names.map((name, index) => [name, fields ? fields[name] : args[index]]);
  return Object.fromEntries(entries);
}

/** Hands calls on to the browser, as soon as there is one. */
export function createBrowserHandlers(browser: PluginBrowser | undefined): Handlers<'browser'> {
  const withBrowser =
    (work: (browser: PluginBrowser, call: HostCall, ...args: unknown[]) => unknown): Handler =>
    (call, ...args) => {
      if (!browser) throw refusal('UNAVAILABLE', 'browser host missing');
      return work(browser, call, ...args);
    };

  return {
    'browser.navigate': withBrowser(async (host, call, given) => {
      const { url, path } = record(given) ?? {};
      const target = {
        ...(typeof url === 'string' && { url }),
        ...(typeof path === 'string' && { path }),
      };
      const { sessionId } = call.tool ?? {};
      const state = await host.navigate(target, {
        ...(sessionId && { sessionId }),
        ...tabOf(call, given),
      });
      call.audit({ ok: true });
      return state;
    }),
    'browser.action': withBrowser((host, call, ...args) => {
      const { action } = read(['action'], args);
      const known = ACTIONS.find((one) => one === action);
      if (known) host.action(known, tabOf(call, args[0]));
    }),
    'browser.openExternal': withBrowser(async (host, call, given) => {
      await host.openExternal(tabOf(call, given));
      call.audit({ ok: true });
    }),
    'browser.getState': withBrowser((host) => host.getState()),
    'browser.setBounds': withBrowser((host, { run }, hole) => host.setGuestHole(run.id, hole)),
    'browser.setVisible': withBrowser((host, { run }, ...args) =>
      host.setGuestVisible(run.id, read(['visible'], args).visible === true),
    ),
    'browser.snapshot': withBrowser((host) => host.snapshot()),
    'browser.screenshot': withBrowser((host, { tool }, given) =>
      host.screenshot({ fullPage: record(given)?.fullPage === true }, tool?.sessionId),
    ),
    'browser.click': withBrowser((host, _, ...args) => host.click(textOf(read(['uid'], args).uid))),
    'browser.fill': withBrowser((host, _, ...args) => {
      const { uid, text } = read(['uid', 'text'], args);
      return host.fill(textOf(uid), textOf(text));
    }),
    'browser.console': withBrowser((host, _, ...args) => {
      const { limit } = read(['limit'], args);
      return host.console(typeof limit === 'number' ? limit : undefined);
    }),
    // These two can do anything in a page, so the log has them also when they fail.
    'browser.evaluate': withBrowser((host, { audit }, ...args) => {
      audit({ ok: true });
      return host.evaluate(textOf(read(['expression'], args).expression));
    }),
    'browser.cdp': withBrowser((host, { audit }, ...args) => {
      const { method, params } = read(['method', 'params'], args);
      audit({ ok: true, method: textOf(method) });
      return host.cdpCommand(textOf(method), params);
    }),
  };
}
