/*
 * Drives one page of the browser over its protocol session and keeps a local picture of it:
 * address, title, loading state and history. Protocol events update that picture and are passed on
 * through emitters, while methods send commands the other way. The page object exists before its
 * session does: `load` and `evaluate` wait for `attach`, whereas most other commands do nothing
 * until then. Requests go through `PageTraffic` and messages through `PageBridge`. `destroyed`
 * ends both and rejects whatever still waits.
 */
import { access } from 'node:fs/promises';
import { CodedError } from '#shared/errors';
import type { Event, Refusable, Unsubscribe } from '../contract/events.ts';
import type {
  EditCommand,
  Frame,
  KeyPress,
  Navigation,
  Page,
  PageDebugger,
  PageOptions,
} from '../contract/pages.ts';
import type { BrowserSession } from '../contract/sessions.ts';
import { Emitter, emitRefusable } from '../support/emitter.ts';
import type { RequestTable } from '../support/page-requests.ts';
import type { ProtocolSession } from './browser/connection.ts';
import type { PageMessage } from './in-page/agent.ts';
import { PageBridge } from './page-bridge.ts';
import { type Answerer, PageTraffic } from './page-traffic.ts';
import type { ChromiumTheme } from './theme.ts';

/**
 * What a page gets from its surroundings. The functions for addresses and schemes are handed on to
 * `PageTraffic` or called when needed, so the page keeps no copy of their answers.
 */
export interface PageCollaborators {
  id: number;
  options: PageOptions;
  session: BrowserSession;
  requests: RequestTable;
  theme: ChromiumTheme;
  bridgeScript: string | undefined;
  fileAddress(path: string, query?: Record<string, string>): string;
  answererOf(url: URL): Answerer | undefined;
  schemes(): readonly string[];
  openExternal(address: string): Promise<void>;
  /** Closes the page without asking it. */
  end(): void;
}

/**
 * One call of `load` that hasn't settled. A page has at most one; a newer call fails the earlier.
 */
interface Loading {
  /** The document that is awaited; unknown until the browser has begun. */
  loaderId: string | undefined;
  address: string;
  promise: Promise<void>;
  resolve(): void;
  reject(error: Error): void;
}

/** A promise that is settled from outside. Nobody has to wait for it. */
function settleable<Value>() {
  // The executor of a promise runs at once, so both functions are in place before they are
  // returned.
  let resolve: (value: Value) => void = () => {};
  let reject: (error: Error) => void = () => {};
  const promise = new Promise<Value>((settle, fail) => {
    resolve = settle;
    reject = fail;
  });
  // Keeps a rejection that nobody awaits from ending the process as unhandled. Those who do await
  // the promise still get the error.
  promise.catch(() => {});
  return { promise, resolve, reject };
}

const ABORTED = 'net::ERR_ABORTED';

const loadError = (address: string, description: string) =>
  new CodedError('LOAD_FAILED', `${description} loading ${address}`, { url: address });

/** A page of the browser. It can be spoken to before the browser has made it: then things wait. */
export class ChromiumPage implements Page {
  readonly id: number;
  readonly session: BrowserSession;
  readonly mainFrame: Frame;
  readonly #with: PageCollaborators;
  readonly #unsubscribe: Unsubscribe;
  readonly #bridge: PageBridge;
  readonly #traffic: PageTraffic;
  /**
   * Resolved as the last step of `attach`, or rejected by `destroyed` if the page closes earlier.
   */
  readonly #attached = settleable<ProtocolSession>();
  /**
   * Set at the start of `attach`, before `#attached` resolves, because the set-up itself already
   * sends commands.
   */
  #protocol: ProtocolSession | undefined;
  #frameId = '';
  #loading: Loading | undefined;
  /** The document that has finished loading. */
  #loadedId = '';
  /** Addresses that `load` and `reload` are going to: the page is not asked about them. */
  #ownNavigation = false;
  /**
   * Set when the main frame asks for another document, and cleared when its loading stops.
   */
  #leaving = false;
  /**
   * Until a handler is set, every wish for a window is denied.
   */
  #windowOpen: (address: string) => 'deny' | 'external' = () => 'deny';

  url = '';
  title = '';
  isLoading = false;
  isDestroyed = false;
  canGoBack = false;
  canGoForward = false;
  zoomFactor = 1;

  /**
   * The emitters are private, and the fields below offer only their listening side, so that nobody
   * outside can emit.
   */
  readonly #willNavigate = new Emitter<Refusable & { url: string; isMainFrame: boolean }>();
  readonly #navigationStarted = new Emitter<Navigation>();
  readonly #redirected = new Emitter<Navigation>();
  readonly #navigated = new Emitter<Navigation>();
  readonly #loadStarted = new Emitter();
  readonly #loadFinished = new Emitter();
  readonly #loadFailed = new Emitter<{
    code: number;
    description: string;
    url: string;
    isMainFrame: boolean;
  }>();
  readonly #titleChanged = new Emitter<string>();
  readonly #key = new Emitter<Refusable & KeyPress>();
  readonly #gone = new Emitter<{ reason: string; exitCode: number }>();
  readonly #destroyed = new Emitter();
  readonly #firstPaint = new Emitter();
  readonly #windowMessage = new Emitter<PageMessage>();

  readonly onWillNavigate = this.#willNavigate.event;
  readonly onNavigationStarted = this.#navigationStarted.event;
  readonly onRedirected = this.#redirected.event;
  readonly onNavigated = this.#navigated.event;
  readonly onLoadStarted = this.#loadStarted.event;
  readonly onLoadFinished = this.#loadFinished.event;
  readonly onLoadFailed = this.#loadFailed.event;
  readonly onTitleChanged = this.#titleChanged.event;
  readonly onKey = this.#key.event;
  readonly onGone = this.#gone.event;
  readonly onDestroyed = this.#destroyed.event;
  /** A document has painted for the first time. */
  readonly onFirstPaint: Event = this.#firstPaint.event;
  /** What the page tells about its window. */
  readonly onWindowMessage: Event<PageMessage> = this.#windowMessage.event;

  constructor(collaborators: PageCollaborators) {
    this.#with = collaborators;
    this.id = collaborators.id;
    this.session = collaborators.session;
    // Inside the getter `this` would be the frame, so the page needs a name of its own. The getter
    // keeps the frame's address current after each navigation.
    const page = this;
    this.mainFrame = {
      get url() {
        return page.url;
      },
    };
    this.#bridge = new PageBridge({
      requests: collaborators.requests,
      sender: { page, frame: this.mainFrame },
      script: collaborators.bridgeScript,
      options: collaborators.options,
      onWindowMessage: (message) => this.#hear(message),
    });
    this.#unsubscribe = collaborators.theme.onChange(() => this.#showTheme());
    this.#traffic = new PageTraffic({
      answererOf: collaborators.answererOf,
      schemes: collaborators.schemes,
      // The first document request of the main frame after an own navigation uses up the flag. The
      // next navigation, started by the page itself, is put to the listeners of `onWillNavigate`
      // again. Subframes are put to them in any case and leave the flag alone.
      allowsDocument: ({ frameId, request }) => {
        const isMainFrame = frameId === this.#frameId;
        if (isMainFrame && this.#ownNavigation) {
          this.#ownNavigation = false;
          return true;
        }
        return emitRefusable(this.#willNavigate, { url: request.url, isMainFrame });
      },
    });
  }

  /** The browser has made the page and holds it back. Settles when it may run. */
  async attach(protocol: ProtocolSession, frameId: string): Promise<void> {
    // The session and frame id are set first, since the handlers and the commands below rely on
    // them.
    this.#protocol = protocol;
    this.#frameId = frameId;
    const isMain = (frame: string) => frame === this.#frameId;

    protocol.on('Page.frameStartedNavigating', ({ frameId: frame, url, navigationType }) => {
      const isInPage = /sameDocument/i.test(navigationType);
      this.#navigationStarted.emit({ url, isMainFrame: isMain(frame), isInPage });
    });
    protocol.on('Page.frameRequestedNavigation', ({ frameId: frame }) => {
      if (isMain(frame)) this.#leaving = true;
    });
    protocol.on('Page.frameStartedLoading', ({ frameId: frame }) => {
      // A further start while the page is still loading is not announced again.
      if (!isMain(frame) || this.isLoading) return;
      this.isLoading = true;
      this.#loadStarted.emit();
    });
    protocol.on('Page.frameStoppedLoading', ({ frameId: frame }) => {
      if (!isMain(frame)) return;
      this.isLoading = false;
      this.#leaving = false;
    });
    protocol.on('Page.frameNavigated', ({ frame }) => {
      const isMainFrame = isMain(frame.id);
      // The protocol reports the fragment apart from the address, with its `#`: `page` and `#top`
      // give `page#top`.
      const url = frame.url + (frame.urlFragment ?? '');
      if (isMainFrame) {
        this.url = url;
        // The earlier document is gone now, so answerers still working for it are told through
        // their signal.
        this.#traffic.abort();
        this.#updateHistory();
        const awaited = this.#loading?.loaderId;
        // Another document has arrived in place of the awaited one, which ends the pending `load`.
        // As long as the browser hasn't named the awaited document, nothing can be compared.
        if (awaited && awaited !== frame.loaderId) this.#failLoading(ABORTED);
      }
      this.#navigated.emit({ url, isMainFrame, isInPage: false });
    });
    protocol.on('Page.navigatedWithinDocument', ({ frameId: frame, url }) => {
      if (isMain(frame)) {
        this.url = url;
        this.#updateHistory();
      }
      this.#navigated.emit({ url, isMainFrame: isMain(frame), isInPage: true });
    });
    protocol.on('Page.lifecycleEvent', ({ frameId: frame, name, loaderId }) => {
      if (!isMain(frame)) return;
      if (name === 'firstPaint') this.#firstPaint.emit();
      if (name !== 'load') return;
      // Remembered even if nobody waits for it: when this event arrives before `load` has its
      // loader id, `load` finds the id here and settles by itself.
      this.#loadedId = loaderId;
      if (this.#loading?.loaderId === loaderId) {
        this.#loading.resolve();
        this.#loading = undefined;
      }
      this.#loadFinished.emit();
    });

    // All handlers are registered by now, so the events that these commands switch on find a
    // listener.
    protocol.post('Page.enable');
    protocol.post('Page.setLifecycleEventsEnabled', { enabled: true });
    this.#traffic.attach(protocol);
    this.#showTheme();
    await this.#bridge.attach(protocol);
    // Last, so that a waiting `load` doesn't navigate before requests, theme and bridge are set
    // up.
    this.#attached.resolve(protocol);
  }

  /** The document is being left for another one, so that asking its user is not about closing. */
  get isLeaving(): boolean {
    return this.#ownNavigation || this.#leaving;
  }

  describe({ title }: { title: string }): void {
    // The same title again is no change and raises no event.
    if (title === this.title) return;
    this.title = title;
    this.#titleChanged.emit(title);
  }

  /** The process behind the page ended by itself. */
  gone(reason: string, exitCode: number): void {
    // A page closed on purpose may also lose its process; that is not reported as a failure.
    // Otherwise the page stays undestroyed here, and its listeners decide what follows.
    if (this.isDestroyed) return;
    this.#bridge.forget();
    this.#failLoading(`the page's process ended (${reason})`);
    this.#gone.emit({ reason, exitCode });
  }

  destroyed(): void {
    if (this.isDestroyed) return;
    // Set before anything else, so that a listener calling `close` or a second call of this method
    // has no further effect.
    this.isDestroyed = true;
    this.#unsubscribe();
    this.#bridge.forget();
    this.#traffic.abort();
    this.#failLoading('the page was closed');
    // Releases the calls that wait for a session. It changes nothing once `attach` has finished,
    // since a promise settles only once.
    this.#attached.reject(new CodedError('TARGET_GONE', 'the page was closed'));
    this.#destroyed.emit();
  }

  /**
   * Goes to an address and settles when that document has finished loading. The promise is
   * rejected if the navigation fails, another one takes its place, the process ends or the page is
   * closed.
   */
  async load(address: string): Promise<void> {
    this.#failLoading(ABORTED);
    const loading: Loading = { address, loaderId: undefined, ...settleable<void>() };
    this.#loading = loading;
    // The second promise lets a call end that still waits for the session when a newer `load` or a
    // closing page fails it.
    const protocol = await Promise.race([this.#attached.promise, loading.promise]);
    // A newer `load` may have taken over during the wait; then this one must not navigate any
    // more.
    if (!protocol || this.#loading !== loading) return loading.promise;
    this.#ownNavigation = true;
    const { loaderId, errorText } = await protocol.send('Page.navigate', { url: address });
    if (errorText) {
      this.#failLoading(errorText);
      // Chromium's own numbers: -3 is an aborted load, and -2, its general failure, covers all
      // other errors here.
      const code = errorText === ABORTED ? -3 : -2;
      this.#loadFailed.emit({ code, description: errorText, url: address, isMainFrame: true });
    } else if (!loaderId || loaderId === this.#loadedId) {
      // Loaded already, or only the anchor changes and the document stays.
      loading.resolve();
    } else loading.loaderId = loaderId;
    // Still open if a new document is on its way: the lifecycle handler resolves it, or
    // `#failLoading` rejects it.
    return loading.promise;
  }

  async loadFile(path: string, query?: Record<string, string>): Promise<void> {
    // A file that isn't there rejects at this point, before a load in progress is given up.
    await access(path);
    return this.load(this.#with.fileAddress(path, query));
  }

  reload({ ignoreCache = false } = {}): void {
    this.#ownNavigation = true;
    this.#protocol?.post('Page.reload', { ignoreCache });
  }

  stop(): void {
    this.#protocol?.post('Page.stopLoading');
  }

  goBack(): void {
    this.#travel(-1);
  }

  goForward(): void {
    this.#travel(1);
  }

  close(): void {
    if (!this.isDestroyed) this.#with.end();
  }

  send(channel: string, payload?: unknown): void {
    this.#bridge.push(channel, payload);
  }

  /**
   * Runs a script in the page and returns its value, after waiting for a promise if the script
   * gives one. The result comes by value, so it has to be something that can be serialised. If the
   * page closes before it was attached, the call rejects with `TARGET_GONE`.
   */
  async evaluate(script: string): Promise<unknown> {
    const protocol = await this.#attached.promise;
    const { result, exceptionDetails } = await protocol.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    // An error thrown by the script comes as part of a successful answer and has to be turned into
    // a rejection here. Thrown values without a description fall back to the general text.
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails;
      throw new CodedError('SCRIPT_FAILED', exception?.description ?? text);
    }
    return result.value;
  }

  edit(command: EditCommand): void {
    // The event names no key and carries only the editing command, so it works without regard to
    // the keyboard layout.
    this.#protocol?.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  readonly devTools = {
    isOpen: false,
    open: () => {},
    close: () => {},
  };

  readonly debugger: PageDebugger = {
    isAttached: false,
    attach: async () => {},
    detach: () => {},
    send: async () => undefined,
    onMessage: () => () => {},
  };

  setWindowOpenHandler(handler: (address: string) => 'deny' | 'external'): void {
    this.#windowOpen = handler;
  }

  /** The page, or the user on it, wants another window for the address. */
  windowWanted(address: string): void {
    // With any other answer nothing happens. A failure to open the address is dropped, as no
    // caller waits for it.
    if (this.#windowOpen(address) === 'external') {
      this.#with.openExternal(address).catch(() => {});
    }
  }

  #hear(message: PageMessage): void {
    const { theme } = this.#with;
    if (message[0] === 'dark') {
      // While a theme is forced, the page sees the emulated scheme and not the system's, so its
      // report would say nothing about the system.
      if (theme.source === 'system') theme.systemIs(message[1]);
    } else this.#windowMessage.emit(message);
  }

  /**
   * Passes the chosen theme to the page as its preferred colour scheme. It runs on each theme
   * change and once in `attach`, which makes up for changes from before there was a session.
   */
  #showTheme(): void {
    const { source } = this.#with.theme;
    const value = source === 'system' ? '' : source;
    this.#protocol?.post('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    });
  }

  /**
   * Rejects the pending `load`, if there is one, and forgets it. Callers needn't check first.
   */
  #failLoading(description: string): void {
    const loading = this.#loading;
    this.#loading = undefined;
    loading?.reject(loadError(loading.address, description));
  }

  /**
   * Moves through the history by a number of entries. Beyond either end there is no entry and
   * nothing happens: at index 0, a step of -1 looks up entry -1, which is undefined.
   */
  async #travel(steps: number): Promise<void> {
    const history = await this.#protocol?.send('Page.getNavigationHistory').catch(() => undefined);
    const entry = history?.entries[history.currentIndex + steps];
    if (!entry) return;
    // Travelling counts as an own navigation, so the listeners of `onWillNavigate` aren't asked
    // about it.
    this.#ownNavigation = true;
    this.#protocol?.post('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /**
   * The callers don't wait for this, so `canGoBack` and `canGoForward` may still be the old ones
   * when `onNavigated` fires. If the request fails, they stay as they were.
   */
  async #updateHistory(): Promise<void> {
    const history = await this.#protocol?.send('Page.getNavigationHistory').catch(() => undefined);
    if (!history) return;
    this.canGoBack = history.currentIndex > 0;
    // With three entries and the current index 2, there is a way back but none forward, as 2 is
    // not below 2.
    this.canGoForward = history.currentIndex < history.entries.length - 1;
  }
}
