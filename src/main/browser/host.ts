import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Contributions } from '#main/contributions';
import type { MainEvents } from '#main/core';
import type {
  BrowserTab,
  BrowserTabs,
  DockedPlace,
  PluginBrowser,
  PluginViewSurface,
} from '#main/plugins';
import type { Page, Rectangle, ShellWindow, Windows } from '#platform';
import type { ToolPermissionRequest } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { BrowserState } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { BROWSER_PLUGIN_ID, pluginToolName } from '#shared/plugins';
import { record, trimmed } from '#shared/values';
import { type BrowserCdp, createBrowserCdp } from './cdp.ts';
import { createMarks } from './marks.ts';
import { BrowserPane, type PaneOptions } from './pane.ts';
import { asRect, clampGuestBounds, type Hole } from './placement.ts';

export interface BrowserHostOptions
  extends Pick<
    PaneOptions,
    'session' | 'openExternal' | 'openFile' | 'windowKeys' | 'leavesKeyboard'
  > {
  windows: Pick<Windows, 'createView' | 'canEmbed'>;
  /**
   * The main window is where the pages stand. Whenever the window's own page loads, it knows none
   * of them any more.
   */
  events: Pick<MainEvents, 'mainWindow' | 'browser'>;
  /** The docked view of the plugin that draws the frame around the pages. */
  dock: DockedPlace;
  contributions: Pick<Contributions, 'find' | 'onChange'>;
  /** The folder whose files a session's pages may show. */
  getFileRoot(sessionId: string | undefined): Promise<string | undefined>;
  /** The folder for a session's files that belong to no project. */
  getScratchDir(sessionId: string): string | undefined;
  /** Has the window open a tab of its work panel that shows the address. */
  openTab(sessionId: string, address: string): void;
  /** A page wants a window of its own for an address of the web, or of mail. */
  onOpenUrl(url: string, sessionId: string | undefined): void;
}

/** The built-in browser, whose pages are tabs of the main window's work panel. */
export interface BrowserHost extends BrowserTabs, PluginBrowser {
  /** Opens a new tab of a session, which its agent works in from now on. */
  open(sessionId: string, address: string): Promise<BrowserState | null>;
  /** The arguments of a call as the user can judge them: an element has its name behind its mark. */
  explainArguments(request: ToolPermissionRequest): unknown;
  /** Whether it can show a file of a session's project, or why not, in words for the agent. */
  previewWorkspaceFile(
    sessionId: string,
    path: string,
    root: string,
  ): { ok: true } | { ok: false; content: string };
}

interface BrowserPage {
  sessionId: string | undefined;
  /** Absent while the window has yet to make the tab. */
  tabId: string | undefined;
  /** The address that was opened before there was a tab for it. */
  announced: string | undefined;
  pane: BrowserPane;
}

/** The agent's tool for the pages. */
const TOOL = pluginToolName(BROWSER_PLUGIN_ID, 'page');

/** The size of the page's own window, where it has one. */
const APART: Rectangle = { x: 0, y: 0, width: 1200, height: 800 };

const keyOf = (sessionId?: string, tabId?: string) => JSON.stringify([sessionId, tabId]);
const BLANK: BrowserState = {
  url: '',
  title: '',
  isLoading: false,
  canGoBack: false,
  canGoForward: false,
};

export function createBrowserHost(options: BrowserHostOptions): BrowserHost {
  const { events, dock, contributions } = options;
  let pages: BrowserPage[] = [];
  const cdpByPage = new WeakMap<Page, BrowserCdp>();
  /** How many elements of each session's pages the agent has been told of. */
  const marked = new Map<string | undefined, number>();
  /** The last address of each tab, also when its page is gone. */
  const locations = new Map<string, string>();
  /** The tab of each session that was last on screen. */
  const selectedTabs = new Map<string, string>();
  let active: BrowserPage | undefined;
  /** The page that gets the keyboard once it shows. */
  let awaited: BrowserPage | undefined;
  let window: ShellWindow | null = null;
  let hole: Hole | undefined;
  let isHidden = false;

  const find = (sessionId?: string, tabId?: string) =>
    pages.find((page) => page.sessionId === sessionId && page.tabId === tabId);
  const stateOf = ({ sessionId, tabId, pane }: BrowserPage): BrowserState => ({
    ...(pane.state ?? BLANK),
    ...(sessionId && { sessionId }),
    ...(tabId && { tabId }),
  });

  /** The latest page of a session that has no tab yet. */
  const findEarly = (sessionId: string, announced?: string) =>
    pages.findLast(
      (page) =>
        page.sessionId === sessionId &&
        page.tabId === undefined &&
        (announced === undefined || page.announced === announced),
    );

  function create(sessionId?: string, tabId?: string): BrowserPage {
    const pane = new BrowserPane({
      ...options,
      onAddressKey: (key) => dock.current?.pressKey(key),
      isFrameUsed: () => dock.current?.view.isFocused ?? false,
      onChange: () => noteChange(page),
      onOpenUrl: (url) => options.onOpenUrl(url, sessionId),
    });
    const page: BrowserPage = { sessionId, tabId, announced: undefined, pane };
    pages = [...pages, page];
    return page;
  }

  function noteChange(page: BrowserPage): void {
    if (!pages.includes(page)) return;
    const { url } = page.pane.state ?? BLANK;
    if (url) locations.set(keyOf(page.sessionId, page.tabId), url);
    if (page !== active) return;
    events.browser.emit(stateOf(page));
    applyGuest();
  }

  /** The page's place in a view; nothing in one that has made no room. */
  function guestBounds(view: PluginViewSurface): Rectangle | undefined {
    // Without embedding, each view has a window of its own, and so has the page.
    if (!options.windows.canEmbed) return view.pluginId === BROWSER_PLUGIN_ID ? APART : undefined;
    return hole?.pluginId === view.pluginId ? clampGuestBounds(view, hole) : undefined;
  }

  /** Shows the active page in the hole of the plugin's view, or takes it off. */
  function applyGuest(): void {
    if (!active) return;
    const { current } = dock;
    const bounds = current && !isHidden ? guestBounds(current) : undefined;
    if (!window || !bounds || !active.pane.isShowable) {
      active.pane.hide();
      return;
    }
    active.pane.show({ window, bounds, holes: current?.holes ?? [] });
    // Whoever has pressed a button beside the page can answer by keys whether to leave it.
    if (active.pane.isHeld && current?.view.isFocused) active.pane.focus();
    if (active !== awaited) return;
    awaited = undefined;
    void passKeyboardTo(active);
  }

  /** For a page that the user waits for, unless they have gone elsewhere. */
  async function passKeyboardTo({ pane }: BrowserPage): Promise<void> {
    if (await dock.current?.hasKeyboard().catch(() => false)) pane.focus();
  }

  async function navigatePage(page: BrowserPage, to: string): Promise<BrowserState | null> {
    locations.set(keyOf(page.sessionId, page.tabId), to);
    const state = await page.pane.navigateAndWait(to, () => options.getFileRoot(page.sessionId));
    return state && pages.includes(page) ? stateOf(page) : null;
  }

  function open(sessionId: string, address: string): Promise<BrowserState | null> {
    const page = create(sessionId);
    page.announced = address;
    selectedTabs.delete(sessionId);
    options.openTab(sessionId, address);
    return navigatePage(page, address);
  }

  function end(ended: readonly BrowserPage[]): void {
    pages = pages.filter((page) => !ended.includes(page));
    if (active && ended.includes(active)) active = undefined;
    for (const { pane } of ended) pane.dispose();
  }

  /** The window has no tabs any more. Those that come back open at their last location. */
  function forgetTabs(): void {
    selectedTabs.clear();
    end(pages);
  }

  events.mainWindow.event((next) => {
    window = next;
    if (!next) forgetTabs();
    else next.page.onLoadStarted(forgetTabs);
  });
  dock.onChange(applyGuest);
  contributions.onChange((kinds) => {
    if (kinds.includes('plugins') && !contributions.find('plugins', BROWSER_PLUGIN_ID)) {
      hole = undefined;
      end(pages);
    }
  });

  /** The page that a call is about: the one of a tab, of the agent's session, or on screen. */
  function pageOf({ sessionId, tabId }: BrowserTab): BrowserPage | undefined {
    if (!sessionId) return active;
    if (tabId) return find(sessionId, tabId);
    const chosen = selectedTabs.get(sessionId);
    return (chosen && find(sessionId, chosen)) || findEarly(sessionId);
  }

  function cdpOf(tab: BrowserTab): BrowserCdp {
    const { sessionId, pane } = pageOf(tab) ?? {};
    const { page, isShowable } = pane ?? {};
    if (!page || !isShowable) {
      throw new CodedError('UNAVAILABLE', 'browser guest is not available');
    }
    const nextMark = () => {
      const number = (marked.get(sessionId) ?? 0) + 1;
      marked.set(sessionId, number);
      return number;
    };
    const cdp = cdpByPage.get(page) ?? createBrowserCdp(page, createMarks(nextMark));
    cdpByPage.set(page, cdp);
    return cdp;
  }

  return {
    open(sessionId, address) {
      const isFollowed = active?.sessionId === sessionId && active.pane.hasKeyboard;
      const opened = open(sessionId, address);
      if (isFollowed) {
        awaited = findEarly(sessionId, address);
        // The keyboard waits there for the page that comes, and not in the conversation.
        dock.current?.view.focus();
      }
      return opened;
    },
    setChromeSession(sessionId, tabId, location) {
      const tab = tabId ?? (active?.sessionId === sessionId ? active.tabId : undefined);
      const chosen = tab ?? selectedTabs.get(sessionId);
      const wanted = trimmed(location);
      const early = wanted && findEarly(sessionId, wanted);
      if (early && chosen && !find(sessionId, chosen)) early.tabId = chosen;
      const page = find(sessionId, chosen) ?? create(sessionId, chosen);
      if (chosen) selectedTabs.set(sessionId, chosen);
      if (page === active) return;
      active?.pane.hide();
      active = page;
      const target = locations.get(keyOf(sessionId, chosen)) ?? wanted;
      // What has failed may work by now: a server of the project's own was started, perhaps.
      const isDue = !page.pane.state || page.pane.state.loadError !== undefined;
      if (target && isDue) void navigatePage(page, target);
      events.browser.emit(stateOf(page));
      applyGuest();
    },

    focus() {
      if (!active?.pane.focus()) awaited = active;
    },

    explainArguments({ toolName, argsPreview, sessionId }) {
      const { element } = record(argsPreview) ?? {};
      if (toolName !== TOOL || typeof element !== 'string') return argsPreview;
      const { page } = pageOf({ sessionId })?.pane ?? {};
      const name = page && cdpByPage.get(page)?.nameOf(element);
      if (!name) return argsPreview;
      return { ...record(argsPreview), element: `${element} (${legibleName(name)})` };
    },

    close(sessionId, tabId) {
      const isMeant = (page: BrowserPage) =>
        page.sessionId === sessionId && (tabId === undefined || page.tabId === tabId);
      end(pages.filter(isMeant));
      if (tabId === undefined || selectedTabs.get(sessionId) === tabId) {
        selectedTabs.delete(sessionId);
      }
      for (const key of locations.keys()) {
        const [session, tab] = JSON.parse(key);
        if (session === sessionId && (tabId === undefined || tab === tabId)) locations.delete(key);
      }
    },

    previewWorkspaceFile: () =>
      contributions.find('plugins', BROWSER_PLUGIN_ID)
        ? { ok: true }
        : {
            ok: false,
            content:
              'BrowserPreview: the Browser plugin is disabled. Enable wexa.browser in Plugins to preview HTML.',
          },

    async navigate({ path, url }, tab) {
      const to = trimmed(path) ?? trimmed(url);
      if (!to) return this.getState(tab);
      const { sessionId, tabId } = tab;
      const known = pageOf(tab);
      if (known) {
        const state = await navigatePage(known, to);
        // Only the user's address bar names a tab.
        if (tabId && state) await passKeyboardTo(known);
        return state;
      }
      if (!sessionId || tabId) return null;
      const chosen = selectedTabs.get(sessionId);
      return chosen ? navigatePage(create(sessionId, chosen), to) : open(sessionId, to);
    },
    action(action, tab) {
      const pane = pageOf(tab)?.pane;
      pane?.action(action);
      // The window of the address bar, where it has one, may lie over the page's.
      if (tab.tabId && !options.windows.canEmbed) pane?.focus();
    },
    async openExternal(tab) {
      await pageOf(tab)?.pane.openExternal();
    },
    getState(tab) {
      const page = pageOf(tab);
      return page ? stateOf(page) : null;
    },

    setGuestHole(pluginId, given) {
      const inView = asRect(given);
      const { current } = dock;
      const { width = 0, height = 0 } = current?.bounds ?? {};
      hole = inView && { pluginId, inView, measuredIn: { width, height } };
      applyGuest();
      return (current?.pluginId === pluginId && guestBounds(current)) || null;
    },
    setGuestVisible(pluginId, isVisible) {
      if (!isVisible && hole?.pluginId !== pluginId) return;
      isHidden = !isVisible;
      applyGuest();
    },

    snapshot: async (tab) => cdpOf(tab).snapshot(),
    async screenshot(wanted, tab) {
      const picture = await cdpOf(tab).screenshot(wanted);
      const sessionId = tab.sessionId ?? pageOf(tab)?.sessionId;
      const folder = sessionId && options.getScratchDir(sessionId);
      if (!folder) return picture;
      const path = join(folder, `browser-screenshot-${Date.now()}.jpg`);
      try {
        await mkdir(folder, { recursive: true });
        await writeFile(path, Buffer.from(picture.data, 'base64'));
        return { ...picture, path };
      } catch {
        return picture;
      }
    },
    async click(uid, tab) {
      const cdp = cdpOf(tab);
      const name = cdp.nameOf(uid);
      await cdp.click(uid);
      return name;
    },
    async fill(uid, text, tab) {
      const cdp = cdpOf(tab);
      await cdp.fill(uid, text);
      return cdp.nameOf(uid);
    },
    evaluate: async (expression, tab) => cdpOf(tab).evaluate(expression),
    async console(limit, tab) {
      if (!pageOf(tab)?.pane.isShowable) return { messages: [] };
      return { messages: await cdpOf(tab).console(limit) };
    },
    cdpCommand: async (method, params, tab) => cdpOf(tab).command(method, params),
  };
}
