/** Cookies, storage, cache, permissions and proxy that some pages share. */
export interface BrowserSession {
  /** "persist:…" for one that is kept on disk; empty for the default session. */
  readonly partition: string;
  /** Called for every request; false cancels it. A new filter takes the place of the old one. */
  setRequestFilter(filter: ((url: string) => boolean) | null): void;
  /**
   * Whether pages of an origin may use "microphone", "camera", "geolocation", "notifications",
   * "clipboard-read", or servers of the user's network ("local-network") and of this computer
   * ("loopback-network"). Asked when a document is about to load. Refused without a handler.
   */
  setPermissionHandler(
    handler: ((request: { permission: string; origin: string }) => boolean) | null,
  ): void;
  /**
   * Whether a download is let through to the user's folder; `isPressed` when it follows right after a
   * press of the user. Without a handler a page may save only what it has made itself, and only then.
   */
  setDownloadHandler(handler: ((url: string, isPressed: boolean) => boolean) | null): void;
  /** A session that has pages already may follow only after the next start. */
  setProxy(proxy: ProxyRules): Promise<void>;
  /** "DIRECT", or "PROXY host:port; DIRECT" and the like. */
  resolveProxy(url: string): Promise<string>;
  /** A request that goes out as the session's pages do. Redirects are answered when "manual". */
  fetch(url: string, init?: RequestInit): Promise<Response>;
  clearStorage(): Promise<void>;
}

export type ProxyRules =
  { mode: 'system' | 'direct' } | { mode: 'custom'; rules: string; bypass?: string };

export interface BrowserSessions {
  readonly default: BrowserSession;
  /** The same session for the same partition. A new one begins with the proxy of the default one. */
  of(partition: string): BrowserSession;
}
