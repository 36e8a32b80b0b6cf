import { type ApplicationAppearanceState, inTime, type MainEvents } from '#main/core';
import type { EmbeddedView, KeyCombination, Rectangle, ShellWindow, Windows } from '#platform';
import {
  PLUGIN_VIEW_LOCATION_EVENT,
  PLUGIN_VIEW_LOCATION_PARAM,
  pluginPageEvent,
} from '#shared/plugins';
import { builtinWindowBackground } from '#shared/settings';
import { createRunRate } from '../api/rate.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { Dock } from './dock.ts';
import { type PageLoss, watchPage } from './lost-pages.ts';
import { PLUGIN_PAGE_CLOSE_SETTLE_MS, type PluginPages } from './pages.ts';
import { leavesKeyboard, windowKeys } from './window-keys.ts';

/** The name of a view. */
export interface ViewName {
  pluginId: string;
  viewId: string;
}

export interface PluginViewOpenRequest {
  viewId: string;
  title: string;
  /** The view's page, below the plugin's folder. */
  htmlPath: string;
  /** The thing to show in the view: a file, say. */
  location?: string | undefined;
}

/**
 * The pages that plugins show beside the conversation, one at a time. Some stay alive while another
 * one shows, so that they come back as they were left.
 */
export interface PluginViewHost {
  /** Makes the page, or tells the one that is there what to show. Nobody sees it yet. */
  open(run: LoadedPlugin, request: PluginViewOpenRequest): void;
  /**
   * Sets the room that the page has for a view, and the holes in it, in pixels of the window's
   * page.
   */
  setBounds(bounds: Rectangle, holes: readonly Rectangle[]): void;
  /** Shows this view and no other, or takes it off. */
  setVisible(name: ViewName, isVisible: boolean): void;
  /** Gives the view the keyboard while it is shown. */
  focus(name: ViewName): void;
  close(name: ViewName): void;
  /** Closes all that a run has opened. */
  closePlugin(run: LoadedPlugin): void;
  /** Settles when all pages are gone, or have had their time. */
  closeAll(): Promise<void>;
}

export interface PluginViewHostOptions {
  windows: Pick<Windows, 'createView'>;
  pages: PluginPages;
  dock: Dock;
  events: Pick<MainEvents, 'mainWindow'>;
  state: Pick<ApplicationAppearanceState, 'pluginPanelTheme' | 'keybindings' | 'pluginKeybindings'>;
  openExternal(url: string): Promise<void>;
  /** The page has died or hangs, or its user has closed the window that it had to itself. */
  onLost(name: ViewName, loss: PageLoss | 'closed'): void;
}

const MAX_LIVE_VIEWS = 4;
/** A page can follow its links by itself, and more than this at once can only be a loop. */
const MAX_PAGES = 5;
const PAGES_WINDOW_MS = 10_000;

/** Runs in the page of a view. */
const HAS_IDLE_KEYBOARD = 'document.hasFocus() && document.activeElement === document.body';

interface LiveView extends ViewName {
  run: LoadedPlugin;
  view: EmbeddedView;
  location: string | undefined;
  isLoaded: boolean;
  isClosing: boolean;
}

const isNamed = (one: ViewName, other: ViewName) =>
  one.pluginId === other.pluginId && one.viewId === other.viewId;

const scaled = ({ x, y, width, height }: Rectangle, factor: number): Rectangle => {
  const pixels = (value: number) => Math.max(0, Math.round((Number(value) || 0) * factor));
  return { x: pixels(x), y: pixels(y), width: pixels(width), height: pixels(height) };
};

export function createPluginViewHost(options: PluginViewHostOptions): PluginViewHost {
  const { pages, dock, state } = options;
  const mayOpenPage = createRunRate(MAX_PAGES, PAGES_WINDOW_MS);
  /** The one that was used last stands at the end. */
  let views: LiveView[] = [];
  let shown: LiveView | undefined;
  let window: ShellWindow | null = null;
  let bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  let holes: readonly Rectangle[] = [];

  options.events.mainWindow.event((next) => {
    detachVisible();
    window = next;
    // The page that comes knows nothing of the view, and could not get it out of its way.
    next?.page.onLoadStarted(detachVisible);
  });

  const find = (name: ViewName) => views.find((one) => isNamed(one, name));

  function touch(view: LiveView): void {
    views = [...views.filter((other) => other !== view), view];
  }

  function place(): void {
    if (!shown) return;
    const { view, pluginId, viewId } = shown;
    const zoom = window?.page.zoomFactor ?? 1;
    if (view.page.zoomFactor !== zoom) view.page.zoomFactor = zoom;
    view.setBounds(bounds);
    view.setHoles(holes);
    const pressKey = (key: KeyCombination) => view.page.pressKey(key);
    const hasKeyboard = async () => (await view.page.evaluate(HAS_IDLE_KEYBOARD)) === true;
    dock.set({ pluginId, viewId, view, bounds, holes, zoom, pressKey, hasKeyboard });
  }

  function detachVisible(): void {
    if (!shown) return;
    window?.views.remove(shown.view);
    shown = undefined;
    dock.set(null);
  }

  function end(live: LiveView): void {
    live.isClosing = true;
    if (shown === live) detachVisible();
    views = views.filter((other) => other !== live);
    live.view.destroy();
  }

  /** The view on screen stays, however long ago it was opened. */
  function evictBeyondLimit(): void {
    const tooMany = Math.max(0, views.length - MAX_LIVE_VIEWS);
    for (const old of views.filter((one) => one !== shown).slice(0, tooMany)) end(old);
  }

  function create(run: LoadedPlugin, request: PluginViewOpenRequest): LiveView {
    const { viewId, title, location } = request;
    const view = options.windows.createView({
      ...pages.optionsFor(run, 'view'),
      backgroundColor: builtinWindowBackground(state.pluginPanelTheme),
      title,
    });
    const { page } = view;
    const live: LiveView = {
      pluginId: run.id,
      viewId,
      run,
      view,
      location,
      isLoaded: false,
      isClosing: false,
    };
    pages.add({ page, run });
    const lose = (loss: PageLoss | 'closed') => {
      if (live.isClosing) return;
      end(live);
      options.onLost({ pluginId: run.id, viewId }, loss);
    };
    watchPage(page, lose);
    page.onDestroyed(() => lose('closed'));
    page.onLoadFinished(() => {
      live.isLoaded = true;
    });
    page.setWindowOpenHandler((address) => {
      // An address can carry off whatever the plugin has read.
      if (page.isPressed && mayOpenPage(run)) options.openExternal(address).catch(() => {});
      return 'deny';
    });
    page.onReservedKey((key) => {
      window?.page.pressKey(key);
      if (leavesKeyboard(key, state)) view.focus();
    });
    return live;
  }

  function load({ view, location }: LiveView, htmlPath: string): void {
    const query: Record<string, string> = location
      ? { [PLUGIN_VIEW_LOCATION_PARAM]: location }
      : {};
    // A failure shows in the page itself, and nobody waits for this promise.
    view.page.loadFile(htmlPath, query).catch(() => {});
  }

  return {
    open(run, request) {
      const name = { pluginId: run.id, viewId: request.viewId };
      const location = request.location?.trim() || undefined;
      const known = find(name);
      if (known && known.run === run) {
        touch(known);
        if (!location || location === known.location) return;
        known.location = location;
        if (!known.isLoaded) load(known, request.htmlPath);
        else known.view.page.send(pluginPageEvent(PLUGIN_VIEW_LOCATION_EVENT), { path: location });
        return;
      }
      if (known) end(known);
      const live = create(run, { ...request, location });
      touch(live);
      load(live, request.htmlPath);
      evictBeyondLimit();
    },

    setBounds(nextBounds, nextHoles) {
      const factor = window?.page.zoomFactor ?? 1;
      bounds = scaled(nextBounds, factor);
      holes = nextHoles.map((hole) => scaled(hole, factor));
      place();
    },

    setVisible(name, isVisible) {
      const live = find(name);
      if (!isVisible) {
        if (live && live === shown) detachVisible();
        return;
      }
      if (!live) return;
      if (live !== shown) detachVisible();
      touch(live);
      if (!window || window.isDestroyed) return;
      live.view.page.reserveKeys(windowKeys(state));
      if (live !== shown) window.views.add(live.view);
      shown = live;
      place();
    },

    focus(name) {
      if (shown && isNamed(shown, name)) shown.view.focus();
    },

    close(name) {
      const live = find(name);
      if (live) end(live);
    },
    closePlugin(run) {
      for (const live of views) if (live.run === run) end(live);
    },
    async closeAll() {
      const gone = views.map(
        ({ view }) => new Promise<void>((resolve) => view.page.onDestroyed(resolve)),
      );
      for (const live of views) end(live);
      await inTime(Promise.all(gone), PLUGIN_PAGE_CLOSE_SETTLE_MS);
    },
  };
}
