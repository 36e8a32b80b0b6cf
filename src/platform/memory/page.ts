/*
 * Plays a web page with Node's `vm` contexts. Loading, reloading and moving through the history
 * all end in `#open`, which makes new globals, runs the bridge script in them and reports the
 * stages by events. The script's requests go to the shared request table, and `send` reaches the
 * listeners that the script has registered; payloads are copied on the way. Each document has its
 * own number and its own listener map, which keep late answers and messages away from its
 * successor. `close` only asks the owner to end the page; the owner then calls `destroyed`.
 */
import { readFileSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { createContext, runInContext } from 'node:vm';
import { createCopies } from '#shared/copies';
import { CodedError, messageOf } from '#shared/errors';
import type { BridgeHost, Refusable } from '../contract/index.ts';
import type {
  EditCommand,
  Frame,
  KeyCombination,
  KeyPress,
  Navigation,
  Page,
  PageOptions,
  PageQuestion,
} from '../contract/pages.ts';
import type { BrowserSession } from '../contract/sessions.ts';
import { Emitter, emitRefusable } from '../support/emitter.ts';
import type { RequestTable } from '../support/page-requests.ts';
import { isRecentPress } from '../support/presses.ts';
import { unavailable } from '../support/unavailable-facility.ts';

const copies = createCopies();
/**
 * A round trip through the encoder, since values that pass between a page and the application
 * would have to cross from one process to another.
 */
const copy = (value: unknown) => copies.decode(copies.encode(value));

/**
 * A page without a browser: its documents are empty, but the bridge script runs in them, and so
 * does what `evaluate` is given. The methods from `press` on do what its user or the system would.
 */
export class MemoryPage implements Page {
  readonly id: number;
  readonly session: BrowserSession;
  readonly mainFrame: Frame;
  readonly #options: PageOptions;
  readonly #requests: RequestTable;
  readonly #end: () => void;
  readonly #openExternal: (address: string) => void;
  readonly #history: string[] = [];
  /**
   * Index of the current entry in `#history`; -1 until the first load.
   */
  #position = -1;
  #listeners = new Map<string, Set<{ call(payload: unknown): void }>>();
  #globals: object = createContext({});
  #document = 0;
  /**
   * Until a handler is set, every window that the page asks for is denied.
   */
  #windowOpen: (address: string) => 'deny' | 'external' = () => 'deny';

  /** Every payload that was sent to the page, whether or not it listened. */
  readonly sent: { channel: string; payload: unknown }[] = [];
  /** The edit commands that were carried out. */
  readonly edits: EditCommand[] = [];
  /** Whether the page has ever been given the keyboard, as a view in a window. */
  wasFocused = false;

  /** Set it for a page whose script never ends. */
  hangs = false;
  question: PageQuestion | undefined;
  isDestroyed = false;
  isLoading = false;
  pressedAt = 0;
  get isPressed() {
    return isRecentPress(this.pressedAt);
  }
  title = '';
  zoomFactor = 1;

  readonly #willNavigate = new Emitter<Refusable & { url: string; isMainFrame: boolean }>();
  readonly #navigationStarted = new Emitter<Navigation>();
  readonly #navigated = new Emitter<Navigation>();
  readonly #loadStarted = new Emitter();
  readonly #loadFinished = new Emitter();
  readonly #settled = new Emitter();
  readonly #loadFailed = new Emitter<{
    code: number;
    description: string;
    url: string;
    isMainFrame: boolean;
  }>();
  readonly #titleChanged = new Emitter<string>();
  readonly #key = new Emitter<Refusable & KeyPress>();
  readonly #reservedKey = new Emitter<KeyCombination>();
  #reserved: readonly KeyCombination[] = [];
  readonly #questioned = new Emitter<PageQuestion>();
  readonly #answered = new Emitter();
  readonly #gone = new Emitter<{ reason: string; exitCode: number }>();
  readonly #destroyed = new Emitter();

  readonly onWillNavigate = this.#willNavigate.event;
  readonly onNavigationStarted = this.#navigationStarted.event;
  readonly onQuestion = this.#questioned.event;
  readonly onAnswered = this.#answered.event;
  /**
   * No one holds the emitter, so this event doesn't fire; the same goes for `onRequestRefused` and
   * `onScriptFailed`.
   */
  readonly onRedirected = new Emitter<Refusable & Navigation>().event;
  readonly onNavigated = this.#navigated.event;
  readonly onLoadStarted = this.#loadStarted.event;
  readonly onLoadFinished = this.#loadFinished.event;
  readonly onSettled = this.#settled.event;
  readonly onLoadFailed = this.#loadFailed.event;
  readonly onTitleChanged = this.#titleChanged.event;
  readonly onKey = this.#key.event;
  readonly onReservedKey = this.#reservedKey.event;
  readonly onRequestRefused = new Emitter<string>().event;
  readonly onScriptFailed = new Emitter<string>().event;
  readonly onGone = this.#gone.event;
  readonly onDestroyed = this.#destroyed.event;

  constructor(collaborators: {
    id: number;
    options: PageOptions;
    session: BrowserSession;
    requests: RequestTable;
    openExternal(address: string): void;
    end(): void;
  }) {
    this.id = collaborators.id;
    this.session = collaborators.session;
    this.#options = collaborators.options;
    this.#requests = collaborators.requests;
    this.#end = collaborators.end;
    this.#openExternal = collaborators.openExternal;
    // Inside the getter below, `this` would be the frame. The getter reads the page anew each
    // time, so the frame's address follows the history.
    const page = this;
    this.mainFrame = {
      get url() {
        return page.url;
      },
    };
  }

  get url(): string {
    return this.#history[this.#position] ?? '';
  }
  get canGoBack(): boolean {
    return this.#position > 0;
  }
  get canGoForward(): boolean {
    return this.#position < this.#history.length - 1;
  }

  /** Every host answers with an empty document, save those whose names end in ".invalid". */
  async load(address: string): Promise<void> {
    // An address that isn't a complete URL makes the parser throw, which rejects the load before
    // the history has changed.
    if (new URL(address).hostname.endsWith('.invalid')) {
      const description = 'net::ERR_NAME_NOT_RESOLVED';
      // A failure is told twice, by the event and by the rejection. History and document stay as
      // they were.
      this.#loadFailed.emit({ code: -105, description, url: address, isMainFrame: true });
      throw new CodedError('LOAD_FAILED', `${description} loading ${address}`, { url: address });
    }
    // A load after going back drops the entries ahead: with [a, b, c] and position 1, loading d
    // removes c and leaves [a, b, d] at position 2. On the first load the position goes from -1 to
    // 0.
    this.#history.splice(this.#position + 1);
    this.#history.push(address);
    this.#position += 1;
    await this.#open();
  }

  async loadFile(path: string, query: Record<string, string> = {}): Promise<void> {
    // The file is read for its title only, which has to stand on one line. Reading comes first, so
    // a missing file rejects before anything is loaded.
    const title = /<title>(.*?)<\/title>/.exec(readFileSync(path, 'utf8'))?.[1] ?? '';
    const url = new URL('https://files.example/');
    url.pathname = path;
    for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value);
    await this.load(url.href);
    // Set after the load, so `onTitleChanged` follows `onSettled`, and a failed load keeps the old
    // title.
    this.title = title;
    this.#titleChanged.emit(title);
  }

  reload(): void {
    // `#open` rejects for a destroyed page or a bridge script that throws. The caller gets no
    // promise here, so without the catch this would be an unhandled rejection.
    this.#open().catch(() => {});
  }

  stop(): void {}

  goBack(): void {
    if (!this.canGoBack) return;
    this.#position -= 1;
    this.reload();
  }

  goForward(): void {
    if (!this.canGoForward) return;
    this.#position += 1;
    this.reload();
  }

  close(): void {
    // The owner's callback leads back to `destroyed`, which sets the flag. The check keeps a
    // second close from reaching the owner.
    if (!this.isDestroyed) this.#end();
  }

  send(channel: string, payload?: unknown): void {
    if (this.isDestroyed) return;
    const sent = copy(payload);
    this.sent.push({ channel, payload: sent });
    // Listeners are looked up when the microtask runs, not when `send` is called: one added in
    // between still hears the message, while those of a document replaced in between don't.
    queueMicrotask(() => {
      // The loop runs over a snapshot, so a listener added by another one waits for the next
      // message.
      for (const { call } of [...(this.#listeners.get(channel) ?? [])]) call(sent);
    });
  }

  answer(): void {
    this.question = undefined;
    this.#answered.emit();
  }

  responds(): Promise<boolean> {
    return Promise.resolve(!this.hangs);
  }

  async evaluate(script: string): Promise<unknown> {
    if (this.isDestroyed) throw new CodedError('TARGET_GONE', 'the page was closed');
    // The script sees the globals of the current document, with whatever the bridge has exposed.
    // If it gives a promise, the settled value is what gets copied.
    return copy(await runInContext(script, this.#globals));
  }

  reserveKeys(keys: readonly KeyCombination[]): void {
    this.#reserved = keys;
  }

  pressKey(key: KeyCombination): void {
    this.press(key);
  }

  edit(command: EditCommand): void {
    this.edits.push(command);
  }

  readonly devTools = {
    isOpen: false,
    open() {
      this.isOpen = true;
    },
    close() {
      this.isOpen = false;
    },
  };

  readonly debugger = unavailable<Page['debugger']>('the debugging protocol');

  setWindowOpenHandler(handler: (address: string) => 'deny' | 'external'): void {
    this.#windowOpen = handler;
  }

  /** Presses a key. False when it was kept from the page. */
  press(key: Partial<KeyPress> & { code: string }): boolean {
    const none = { alt: false, control: false, meta: false, shift: false };
    // The caller's members come last and win over the defaults, so a press is a key going down
    // without modifiers unless told otherwise.
    const press = { type: 'down' as const, ...none, ...key };
    // Laying a reserved combination over the press changes nothing exactly when all its members
    // agree, so equality means a match. One with `control: true` doesn't fit a plain press, as it
    // would turn false into true. Members that it leaves out may have any value.
    const reserved = this.#reserved.find((one) => isDeepStrictEqual({ ...press, ...one }, press));
    if (reserved) this.#reservedKey.emit(reserved);
    // A reserved key isn't shown to the `onKey` listeners at all; any other reaches the page
    // unless one of them refuses it.
    return !reserved && emitRefusable(this.#key, press);
  }

  /** The page wants to go somewhere. False when it had to stay. */
  navigate(url: string): boolean {
    // Asked only for the page's own wishes; a `load` by the application doesn't pass through here.
    const allowed = emitRefusable(this.#willNavigate, { url, isMainFrame: true });
    if (allowed) this.load(url).catch(() => {});
    return allowed;
  }

  /** The page wants another window, mostly since the user has pressed something. */
  openWindow(address: string, isPressed = true): void {
    // Recorded before the handler runs, so the handler can already ask `isPressed`. Each press
    // gets a later time than the one before: if the last was at 1000 and the clock still says
    // 1000, this one is put at 1001.
    if (isPressed) this.pressedAt = Math.max(Date.now(), this.pressedAt + 1);
    if (this.#windowOpen(address) === 'external') this.#openExternal(address);
  }

  /** A script of the page asks its user something. */
  ask(question: PageQuestion): void {
    this.question = question;
    this.#questioned.emit(question);
  }

  /** The process behind the page ends. */
  crash(reason = 'crashed', exitCode = 1): void {
    // Messages sent from now on are recorded but reach none of these listeners. The page isn't
    // destroyed, so it can be loaded again.
    this.#listeners.clear();
    this.#gone.emit({ reason, exitCode });
  }

  destroyed(): void {
    if (this.isDestroyed) return;
    // Set before the event, so a listener that calls `close` or `send` finds them without effect.
    this.isDestroyed = true;
    this.#listeners.clear();
    this.#destroyed.emit();
  }

  async #open(): Promise<void> {
    if (this.isDestroyed) throw new CodedError('TARGET_GONE', 'the page was closed');
    // From here on, answers to requests of the previous document are dropped.
    this.#document += 1;
    // A new map rather than a cleared one, because the previous bridge host still holds the old
    // map: a listener that an old script adds late lands there and is not called.
    this.#listeners = new Map();
    this.isLoading = true;
    this.#loadStarted.emit();
    const navigation = { url: this.url, isMainFrame: true, isInPage: false };
    this.#navigationStarted.emit(navigation);
    const globals: Record<string, unknown> = {
      clearTimeout,
      console,
      queueMicrotask,
      setTimeout,
      URL,
      URLSearchParams,
    };
    // The globals contain themselves, so a script finds the same things with and without `window.`
    // in front, including what `expose` adds later.
    globals.window = globals;
    globals.location = new URL(this.url);
    this.#globals = createContext(globals);
    const { bridge } = this.#options;
    if (bridge) {
      // The wrapper passes the host as a parameter, so it doesn't become a global. The line breaks
      // around the script keep a line comment at its end from swallowing the closing brackets.
      const source = `(function (bridgeHost) {\n${readFileSync(bridge.path, 'utf8')}\n})`;
      runInContext(source, this.#globals)(this.#bridgeHost(globals));
    }
    // Everything above runs within the call itself. This pause lets a caller start a load,
    // subscribe afterwards and still hear `onNavigated` and the events after it.
    await Promise.resolve();
    this.#navigated.emit(navigation);
    this.isLoading = false;
    this.#loadFinished.emit();
    this.#settled.emit();
  }

  #bridgeHost(globals: Record<string, unknown>): BridgeHost {
    // Number and map are captured now, which ties this host to its own document even after the
    // page has opened another.
    const document = this.#document;
    const listeners = this.#listeners;
    const sender = { page: this, frame: this.mainFrame };
    return {
      platform: process.platform,
      arguments: this.#options.arguments ?? [],
      expose(name, api) {
        // Writes to the object behind the context, so the script sees the name as a global. The
        // freeze is shallow: objects inside the API can still be changed.
        globals[name] = Object.freeze(api);
      },
      invoke: (channel, args) =>
        new Promise((resolve, reject) => {
          // Lets an answer through only while the asking document is still open. If document 3
          // asks and a reload makes it 4, the old promise stays pending for good.
          const current = (settle: () => void) => document === this.#document && settle();
          // Arguments and results are copied, and of a failure just the message crosses over: the
          // script gets a plain `Error` without the original's code or other members.
          this.#requests.request(sender, channel, copy(args) as unknown[]).then(
            (value) => current(() => resolve(copy(value))),
            (error) => current(() => reject(new Error(messageOf(error)))),
          );
        }),
      send: (channel, args) => this.#requests.message(sender, channel, copy(args) as unknown[]),
      on(channel, listener) {
        // Wrapped in an object of its own, so one function registered twice is called twice, and
        // each registration is taken back separately.
        const entry = { call: listener };
        const known = listeners.get(channel) ?? new Set();
        listeners.set(channel, known);
        known.add(entry);
        return () => known.delete(entry);
      },
      pathOfFile: (file) => String((file as { path?: unknown })?.path ?? ''),
    };
  }
}
