import type { Event, KeyCombination, Rectangle } from '#platform';

/** The view of a plugin that the main window shows now, beside the conversation. */
export interface PluginViewSurface {
  readonly pluginId: string;
  readonly viewId: string;
  /** In pixels of the window. Whatever is laid over the view has to stay within. */
  readonly bounds: Rectangle;
  /**
   * The menus and notices of the window that lie over the view now, in the same pixels. Hand them to
   * `setHoles` of whatever is laid over it.
   */
  readonly holes: readonly Rectangle[];
  /** Pixels of the window for one of the view's page. */
  readonly zoom: number;
  /** Presses a key on the view's page, which gets the keyboard. */
  pressKey(key: KeyCombination): void;
}

/** The place of a plugin's view in the main window; null while there is none. */
export interface DockedPlace {
  readonly current: PluginViewSurface | null;
  /** Told in the step in which the view itself is moved, shown or taken off. */
  readonly onChange: Event<PluginViewSurface | null>;
}

/**
 * The tabs of the built-in browser. All of them show in one docked view, so what the page asks about
 * views is, for that one, said to them.
 */
export interface BrowserTabs {
  /**
   * Chooses a session's tab, or without a tab the one that was last chosen there. `location` is what
   * the tab shows unless it has shown something already.
   */
  setChromeSession(sessionId: string, tabId?: string, location?: string): void;
  /** Without a tab, closes all of the session. */
  close(sessionId: string, tabId?: string): void;
}
