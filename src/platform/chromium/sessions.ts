import { createHash } from 'node:crypto';
import process from 'node:process';
import type { Protocol } from 'devtools-protocol';
import { createProxyChoice } from '#shared/network';
import type { BrowserSession, BrowserSessions, ProxyRules } from '../contract/sessions.ts';
import type { ProtocolSession } from './browser/connection.ts';
import { OWN_PROFILE, PASSING } from './browser/profile.ts';

type PermissionHandler = (request: { permission: string; origin: string }) => boolean;

/**
 * Permissions that pages can ask for. The browser refuses all of them until a handler allows them.
 */
const PERMISSIONS = [
  'microphone',
  'camera',
  'geolocation',
  'notifications',
  'clipboard-read',
  'local-network',
  'loopback-network',
];

/** A page of the session, as far as the session reaches into it. */
export interface SessionPage {
  protocol: ProtocolSession;
  browser: ProtocolSession;
  /** The browser's name for the session, where it has one. */
  contextId: string | undefined;
}

/**
 * A profile of the browser. What is decided about its pages is asked for here; its proxy holds from
 * the next time that the browser opens the profile, since a running one keeps the old.
 */
export class ChromiumSession implements BrowserSession {
  readonly partition: string;
  /** The folder among the browser's files. */
  readonly profile: string;
  readonly #pages = new Set<SessionPage>();
  readonly #origins = new Set<string>();
  readonly #onFilter: () => void;
  #filter: ((url: string) => boolean) | null = null;
  #mayUse: PermissionHandler | null = null;
  #mayDownload: ((url: string, isPressed: boolean) => boolean) | null = null;
  #proxy: ProxyRules;
  #cleanUp: (() => void) | undefined;

  constructor(partition: string, proxy: ProxyRules, onFilter: () => void) {
    this.partition = partition;
    this.#proxy = proxy;
    this.#onFilter = onFilter;
    const mark = createHash('sha256').update(partition).digest('hex').slice(0, 16);
    this.profile = partition === '' ? OWN_PROFILE : `${this.isKept ? 'kept-' : PASSING}${mark}`;
  }

  /** Whether its storage is there again at the next start. */
  get isKept(): boolean {
    return this.partition === '' || this.partition.startsWith('persist:');
  }
  get hasFilter(): boolean {
    return this.#filter !== null;
  }
  get proxy(): ProxyRules {
    return this.#proxy;
  }

  /** The credentials in the proxy's rules, if there are any. */
  get proxyCredentials(): { username: string; password: string } | undefined {
    if (this.#proxy.mode !== 'custom') return undefined;
    const { username, password } = new URL(this.#proxy.rules);
    if (!username) return undefined;
    return { username: decodeURIComponent(username), password: decodeURIComponent(password) };
  }

  setRequestFilter(filter: ((url: string) => boolean) | null): void {
    this.#filter = filter;
    this.#onFilter();
  }

  setPermissionHandler(handler: PermissionHandler | null): void {
    this.#mayUse = handler;
  }

  setDownloadHandler(handler: ((url: string, isPressed: boolean) => boolean) | null): void {
    this.#mayDownload = handler;
  }

  async setProxy(proxy: ProxyRules): Promise<void> {
    this.#proxy = proxy;
  }

  async resolveProxy(url: string): Promise<string> {
    const settings =
      this.#proxy.mode === 'custom'
        ? { mode: this.#proxy.mode, url: this.#proxy.rules, bypass: this.#proxy.bypass }
        : this.#proxy;
    const proxy = createProxyChoice(settings, process.env)(new URL(url));
    if (!proxy) return 'DIRECT';
    const { protocol, host } = new URL(String(proxy));
    return `${protocol.startsWith('socks') ? 'SOCKS5' : 'PROXY'} ${host}`;
  }

  /** The whole process has one way out, which the session's pages take as well. */
  fetch(url: string, init?: RequestInit): Promise<Response> {
    return fetch(url, init);
  }

  async clearStorage(): Promise<void> {
    const [page] = this.#pages;
    if (!page) return;
    const { protocol } = page;
    const clearing = [...this.#origins].map((origin) =>
      protocol.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }),
    );
    // The page's own cookies: asked of the browser, it would take those of the profile used last.
    await Promise.all([protocol.send('Network.clearBrowserCookies'), ...clearing]);
  }

  /** A page of the session has opened; answers how to take it back. */
  join(page: SessionPage): () => void {
    this.#pages.add(page);
    const { contextId } = page;
    page.browser.post('Browser.setDownloadBehavior', {
      behavior: 'default',
      browserContextId: contextId,
      eventsEnabled: true,
    });
    return () => {
      this.#pages.delete(page);
      if (this.#pages.size === 0 && !this.isKept) this.#cleanUp?.();
    };
  }

  /** `cleanUp` is called when the last page of a session that is not kept has closed. */
  whenUnused(cleanUp: () => void): void {
    this.#cleanUp = cleanUp;
  }

  allows(url: string): boolean {
    return this.#filter?.(url) ?? true;
  }

  /** Nothing when no handler decides. */
  allowsDownload(url: string, isPressed: boolean): boolean | undefined {
    return this.#mayDownload?.(url, isPressed);
  }

  /** A document is about to load: its permissions are settled before it can ask. */
  prepare(url: string, { browser, contextId }: SessionPage): void {
    const { origin, protocol } = new URL(url);
    if (!/^https?:$/.test(protocol)) return;
    this.#origins.add(origin);
    if (!this.#mayUse) return;
    for (const permission of PERMISSIONS) {
      const setting: Protocol.Browser.PermissionSetting = this.#mayUse({ permission, origin })
        ? 'granted'
        : 'denied';
      browser.post('Browser.setPermission', {
        permission: { name: permission },
        setting,
        origin,
        browserContextId: contextId,
      });
    }
  }
}

export class SessionTable implements BrowserSessions {
  readonly default: ChromiumSession;
  readonly #all = new Map<string, ChromiumSession>();
  readonly #onFilter: () => void;

  /** `onFilter` hears that a session looks at every request now, or no longer does. */
  constructor(onFilter: () => void) {
    this.#onFilter = onFilter;
    this.default = this.of('');
  }

  get hasFilter(): boolean {
    return [...this.#all.values()].some((session) => session.hasFilter);
  }

  of(partition: string): ChromiumSession {
    let session = this.#all.get(partition);
    if (!session) {
      const proxy: ProxyRules = this.#all.get('')?.proxy ?? { mode: 'system' };
      session = new ChromiumSession(partition, proxy, this.#onFilter);
      this.#all.set(partition, session);
    }
    return session;
  }
}
