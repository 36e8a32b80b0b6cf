/** The built-in browser, whose pages are tabs of the work panel. */
export interface BrowserRequests {
  /** Answers null when nothing came of it, and the state tells why. */
  browserNavigate(request: { url: string; sessionId?: string }): BrowserState | null;
  /** These are about the page that is on screen. */
  browserAction(request: { action: string }): { ok: boolean };
  browserSetVisible(request: { visible: boolean }): { ok: boolean };
  browserGetState(): BrowserState | null;
  /** The plugin that draws the browser's frame says where the page goes: this changes nothing. */
  browserSetBounds(bounds?: unknown): { ok: boolean };
  /**
   * Opens an address of the web in the system's browser, or one of mail. Others are refused. Without
   * one, opens what the page on screen shows.
   */
  browserOpenExternal(request: { url?: string }): { ok: boolean };
}

export interface BrowserPushes {
  browserState: BrowserState;
  /** The agent wants a file of the session's project, or an address, shown in a new tab. */
  browserPreview: { sessionId: string; path?: string; url?: string };
}

export interface BrowserState {
  url: string;
  title: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** Why the page could not be loaded. */
  loadError?: string;
  /** The session and the tab that the page belongs to, when it has such. */
  sessionId?: string;
  tabId?: string;
}
