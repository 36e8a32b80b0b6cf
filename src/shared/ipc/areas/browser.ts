/** The built-in browser, whose pages are tabs of the work panel. */
export interface BrowserRequests {
  /** Opens an address of the web in the system's browser, or one of mail. Others are refused. */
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
