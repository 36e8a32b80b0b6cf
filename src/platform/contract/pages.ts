import type { Event, Refusable, Unsubscribe } from './events.ts';
import type { BrowserSession } from './sessions.ts';

export interface PageOptions {
  /** The script that runs before the page's own; without one the page has no bridge. */
  bridge?: BridgeScript;
  /** Texts that the bridge script reads, in this order. */
  arguments?: string[];
  /** The default session when absent. */
  session?: BrowserSession;
  /** A view that nobody sees draws nothing, and its timers run once a second at most. */
  backgroundThrottling?: boolean;
  /** The site with the page's files, when they are none of the application's. */
  site?: PageSite;
  /** Whether the page may load a file of this computer, in whatever way. Without this, it may load none. */
  mayLoadFile?(address: string): Promise<boolean>;
  /**
   * Whether a page that guards what was written there may ask its user before another document takes
   * its place. Without this, nobody is asked.
   */
  mayAskToStay?(): boolean;
}

/**
 * A folder of files from elsewhere, a plugin's say, at an origin of its own. Its pages load nothing
 * from outside but what is named here, whatever they try, and no other page reaches its files.
 */
export interface PageSite {
  /** The same name is the same origin, wherever the folder lies: pages find their storage again. */
  name: string;
  /** Free of links. */
  folder: string;
  /** Machines of the web, over HTTP: "example.com", or "*.example.com" with all below it. */
  hosts: readonly string[];
  /** The application's own address schemes: "plugin-asset". */
  schemes: readonly string[];
  /** Whether this page may ask for the microphone. The session decides about the whole origin. */
  mayListen: boolean;
}

/**
 * A bundled script that is given a `BridgeHost` as the variable `bridgeHost`. It runs before every
 * script of the page, after each load, and alone decides what the page gets to see.
 */
export interface BridgeScript {
  path: string;
}

/** The tools of a bridge script. The page can use only those that the script hands on. */
export interface BridgeHost {
  readonly platform: string;
  readonly arguments: readonly string[];
  /** Makes `api` a global of the page, frozen. */
  expose(name: string, api: object | string): void;
  /** Asks the main process; rejects only when no handler is registered for the channel. */
  invoke(channel: string, args: unknown[]): Promise<unknown>;
  /** One-way to the main process. */
  send(channel: string, args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): Unsubscribe;
  /** The path of a dropped or pasted file; empty when none lies behind it. */
  pathOfFile(file: unknown): string;
}

/** A loaded document, from creation to destruction of its window or view. */
export interface Page {
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly mainFrame: Frame;
  readonly session: BrowserSession;

  /** Settles when the page has loaded; fails when it could not or was cut short. */
  load(address: string): Promise<void>;
  /** A file of the application, or of the page's site, with a query. */
  loadFile(path: string, query?: Record<string, string>): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): void;
  stop(): void;
  goBack(): void;
  goForward(): void;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  close(): void;

  /** One payload to the page's listeners of that channel. Lost on a page that is going away. */
  send(channel: string, payload?: unknown): void;
  /**
   * Whether the page's scripts run, and not one of them without an end. A page that has put a question
   * to its user, or is being debugged, may take its time.
   */
  responds(withinMs: number): Promise<boolean>;
  /** Runs a script in the page and answers its value. */
  evaluate(script: string): Promise<unknown>;
  /** Presses a key on the page, which gets the keyboard of its window. */
  pressKey(key: KeyCombination): void;
  /** Carries out an edit in the focused element, as the keyboard would. */
  edit(command: EditCommand): void;
  zoomFactor: number;
  readonly devTools: { readonly isOpen: boolean; open(): void; close(): void };
  readonly debugger: PageDebugger;

  /** What the page asks its user right now: it stands still until there is an answer. */
  readonly question: PageQuestion | undefined;
  readonly onQuestion: Event<PageQuestion>;
  /** The page goes on, whoever has answered. */
  readonly onAnswered: Event;
  answer(accept: boolean): void;

  /** When the user last pressed something on the page, as `Date.now` counts; 0 before that. */
  readonly pressedAt: number;
  /** Whether the last press was just now, so that what the page does can be what it was for. */
  readonly isPressed: boolean;
  /**
   * Decides about every window that the page wants to open: "deny", or "external" to hand the
   * address to the system. A later handler takes the place of an earlier one; default "deny".
   */
  setWindowOpenHandler(handler: (address: string) => 'deny' | 'external'): void;

  /** The page itself, not `load`, wants to go somewhere. */
  readonly onWillNavigate: Event<Refusable & { url: string; isMainFrame: boolean }>;
  readonly onNavigationStarted: Event<Navigation>;
  /** A server sends the request for a document elsewhere, also one of `load`. */
  readonly onRedirected: Event<Refusable & Navigation>;
  readonly onNavigated: Event<Navigation>;
  readonly onLoadStarted: Event;
  readonly onLoadFinished: Event;
  /** Loading has ended, however it did, or the history has grown: `canGoBack` and so on are true now. */
  readonly onSettled: Event;
  readonly onLoadFailed: Event<{
    code: number;
    description: string;
    url: string;
    isMainFrame: boolean;
  }>;
  readonly onTitleChanged: Event<string>;
  /**
   * A key, before the page sees it. Typed text stays between user and page: announced are function
   * keys, and keys pressed together with Alt, Control or Meta.
   */
  readonly onKey: Event<Refusable & KeyPress>;
  /**
   * Keeps key combinations from the page. Unlike the listeners of `onKey` it lets no page wait, and
   * works on every page of the web.
   */
  reserveKeys(keys: readonly KeyCombination[]): void;
  /** One of the reserved keys was pressed. */
  readonly onReservedKey: Event<KeyCombination>;
  /** The page's site does not allow a request. Told once for each origin and document. */
  readonly onRequestRefused: Event<string>;
  /** A script of the page has failed, and nobody caught it: what it says, and where. */
  readonly onScriptFailed: Event<string>;
  /** The process behind the page ended by itself. */
  readonly onGone: Event<{ reason: string; exitCode: number }>;
  readonly onDestroyed: Event;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll' | 'delete';

export interface PageQuestion {
  /** "alert", "confirm", "prompt" or "beforeunload". */
  type: string;
  message: string;
}

export interface Navigation {
  url: string;
  isMainFrame: boolean;
  /** The document stays: an anchor, or the history interface. */
  isInPage: boolean;
  /** The browser only tells there why the wanted document can't be had. */
  isErrorPage?: boolean;
}

export interface KeyCombination {
  /** The place that an American keyboard has for the key: "KeyI", "Space", "F12". */
  code: string;
  alt: boolean;
  control: boolean;
  meta: boolean;
  shift: boolean;
}

export interface KeyPress extends KeyCombination {
  type: 'down' | 'up';
}

/** A frame of a page; compare by identity. */
export interface Frame {
  readonly url: string;
}

/** The sender of a request. Its page may be gone when the handler runs. */
export interface RequestSender {
  readonly page: Page;
  /** Nothing when the frame is gone. */
  readonly frame: Frame | undefined;
}

/** Requests from pages. Arguments and answers are copies: plain data and byte arrays. */
export interface PageRequests {
  /** One handler a channel. What it throws reaches the page as an error with the message only. */
  handle(
    channel: string,
    handler: (sender: RequestSender, ...args: unknown[]) => unknown,
  ): Unsubscribe;
  /** Messages without an answer, in the order in which the page sent them. */
  listen(
    channel: string,
    listener: (sender: RequestSender, ...args: unknown[]) => void,
  ): Unsubscribe;
}

/** The browser's debugging protocol, for one page. */
export interface PageDebugger {
  readonly isAttached: boolean;
  attach(): Promise<void>;
  detach(): void;
  send(method: string, params?: object): Promise<unknown>;
  readonly onMessage: Event<{ method: string; params: unknown }>;
}
