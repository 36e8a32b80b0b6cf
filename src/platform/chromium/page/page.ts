import { randomUUID } from 'node:crypto';
import { access } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { CodedError } from '#shared/errors';
import type { Event, Refusable } from '../../contract/events.ts';
import type { Size } from '../../contract/geometry.ts';
import type {
  EditCommand,
  Frame,
  KeyCombination,
  KeyPress,
  Page,
  PageOptions,
  PageQuestion,
  PageSite,
} from '../../contract/pages.ts';
import { Emitter, emitRefusable } from '../../support/emitter.ts';
import type { NotificationOutcomes } from '../../support/notification-outcomes.ts';
import type { RequestTable } from '../../support/page-requests.ts';
import { isRecentPress } from '../../support/presses.ts';
import { settleable } from '../../support/settleable.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import type { NewTarget, Targets } from '../browser/targets.ts';
import type { TrafficSource } from '../browser/traffic.ts';
import type { ChromiumSession, SessionPage } from '../sessions.ts';
import type { ChromiumTheme } from '../theme.ts';
import { type PageAppearance, PageBridge } from './bridge.ts';
import { PageNavigation } from './navigation.ts';
import { PageNotifier } from './notifier.ts';
import type { PageNews, WindowMessage } from './scripts/messages.ts';
import { DevTools, ProtocolDebugger, type ToolTarget } from './tools.ts';

export interface PageCollaborators {
  id: number;
  options: PageOptions;
  session: ChromiumSession;
  requests: RequestTable;
  theme: ChromiumTheme;
  bridgeScript: string | undefined;
  /** Asked once the browser runs. */
  appearance(): PageAppearance;
  fileAddress(path: string, query?: Record<string, string>, site?: PageSite): string;
  /** Whether the document is one of the application's own. */
  isOwnFile(address: string): boolean;
  openExternal(address: string): Promise<void>;
  /** The displays may be others now. */
  screenChanged(): void;
  /** Takes over the notifications of a page that goes. */
  leaveNotices(notices: NotificationOutcomes[]): void;
  /** Closes the page without asking it. */
  end(): void;
}

/** Why a script has failed. Where that was stands in its stack, if it has one. */
function reasonOf({ exception, text, url, lineNumber }: Protocol.Runtime.ExceptionDetails): string {
  const reason = String(exception?.description ?? exception?.value ?? text);
  return url && !reason.includes('\n') ? `${reason} (${url}:${lineNumber + 1})` : reason;
}

/** A page of the browser. It can be spoken to before the browser has made it: then things wait. */
export class ChromiumPage implements Page, TrafficSource {
  readonly id: number;
  readonly session: ChromiumSession;
  readonly mainFrame: Frame;
  readonly #with: PageCollaborators;
  readonly #bridge: PageBridge;
  readonly #navigation = new PageNavigation();
  /** Shows notifications of the system in the application's name. */
  readonly notifier = new PageNotifier({
    show: (id, title, body) => this.#bridge.notify(id, title, body),
    close: (id) => this.#bridge.unnotify(id),
    leave: (notices) => this.#with.leaveNotices(notices),
  });
  readonly #attached = settleable<ProtocolSession>();
  readonly #target = settleable<ToolTarget>();
  readonly devTools = new DevTools(this.#target.promise);
  readonly debugger = new ProtocolDebugger(this.#target.promise, () => this.#worked.emit());
  readonly #stopTheme: () => void;
  readonly #secret = randomUUID();
  /** Hosts, each with the mark of the pictures that the user has asked for: "example.com#mark". */
  readonly #pictureHosts = new Set<string>();
  #protocol: ProtocolSession | undefined;
  #inSession: SessionPage | undefined;
  #windowOpen: (address: string) => 'deny' | 'external' = () => 'deny';

  title = '';
  question: PageQuestion | undefined;
  pressedAt = 0;
  isDestroyed = false;
  #zoomFactor = 1;
  #size: Size = { width: 0, height: 0 };

  readonly #titleChanged = new Emitter<string>();
  readonly #key = new Emitter<Refusable & KeyPress>();
  readonly #reservedKey = new Emitter<KeyCombination>();
  readonly #questioned = new Emitter<PageQuestion>();
  readonly #answered = new Emitter();
  readonly #requestRefused = new Emitter<string>();
  readonly #scriptFailed = new Emitter<string>();
  readonly #gone = new Emitter<{ reason: string; exitCode: number }>();
  readonly #destroyed = new Emitter();
  readonly #windowMessage = new Emitter<WindowMessage>();
  readonly #session = new Emitter<ProtocolSession>();
  readonly #worked = new Emitter();

  readonly onWillNavigate = this.#navigation.willNavigate.event;
  readonly onNavigationStarted = this.#navigation.started.event;
  readonly onRedirected = this.#navigation.redirected.event;
  readonly onNavigated = this.#navigation.navigated.event;
  readonly onLoadStarted = this.#navigation.loadStarted.event;
  readonly onLoadFinished = this.#navigation.loadFinished.event;
  readonly onSettled = this.#navigation.settled.event;
  readonly onLoadFailed = this.#navigation.loadFailed.event;
  readonly onTitleChanged = this.#titleChanged.event;
  readonly onKey: Page['onKey'] = (listener) => {
    const stop = this.#key.event(listener);
    this.#bridge.setAsksForKeys(true);
    return () => {
      stop();
      this.#bridge.setAsksForKeys(this.#key.hasListeners);
    };
  };
  readonly onReservedKey = this.#reservedKey.event;
  readonly onQuestion = this.#questioned.event;
  readonly onAnswered = this.#answered.event;
  readonly onRequestRefused = this.#requestRefused.event;
  readonly onScriptFailed = this.#scriptFailed.event;
  readonly onGone = this.#gone.event;
  readonly onDestroyed = this.#destroyed.event;
  /** A document has painted for the first time. */
  readonly onFirstPaint: Event = this.#navigation.firstPaint.event;
  /** A session begins: the page's own, or that of frames in it that have a process of their own. */
  readonly onSession: Event<ProtocolSession> = this.#session.event;
  /** Somebody else than its user works in the page. */
  readonly onWorked: Event = this.#worked.event;
  /** Messages of the page about its window. */
  readonly onWindowMessage: Event<WindowMessage> = this.#windowMessage.event;

  constructor(collaborators: PageCollaborators) {
    this.#with = collaborators;
    this.id = collaborators.id;
    this.session = collaborators.session;
    const navigation = this.#navigation;
    this.mainFrame = {
      get url() {
        return navigation.url;
      },
    };
    this.#bridge = new PageBridge({
      requests: collaborators.requests,
      sender: { page: this, frame: this.mainFrame },
      script: collaborators.bridgeScript,
      options: collaborators.options,
      onMessage: (message) => this.#hear(message),
      onSession: (session) => this.#session.emit(session),
      appearance: collaborators.appearance,
      secret: this.#secret,
    });
    this.#stopTheme = collaborators.theme.onChange(() => this.#showTheme());
  }

  get url() {
    return this.#navigation.url;
  }
  get isLoading() {
    return this.#navigation.isLoading;
  }
  get canGoBack() {
    return this.#navigation.canGoBack;
  }
  get canGoForward() {
    return this.#navigation.canGoForward;
  }
  get isPressed() {
    return isRecentPress(this.pressedAt);
  }
  get isLeaving() {
    return this.#navigation.isLeaving;
  }
  get site() {
    return this.#with.options.site;
  }
  get signal() {
    return this.#navigation.signal;
  }
  get firstAddress() {
    return this.#navigation.firstAddress;
  }

  /**
   * The browser has made the page and holds it back. Settles when it may run.
   * `openedAt` is where it goes by itself then.
   */
  async attach(target: NewTarget, targets: Targets, openedAt: string): Promise<void> {
    const { id, contextId, session: protocol } = target;
    this.#inSession = { protocol, browser: targets.browser, contextId };
    this.onDestroyed(this.session.join(this.#inSession));
    this.#target.resolve({ id, targets });
    this.#protocol = protocol;
    this.#navigation.listen(protocol, id, openedAt);
    protocol.on('Page.javascriptDialogOpening', ({ type, message }) => {
      this.question = { type, message };
      this.#questioned.emit(this.question);
    });
    protocol.on('Page.javascriptDialogClosed', () => {
      this.question = undefined;
      this.#answered.emit();
    });
    protocol.on('Runtime.exceptionThrown', ({ exceptionDetails }) =>
      this.#scriptFailed.emit(reasonOf(exceptionDetails)),
    );
    this.#showTheme();
    if (this.#zoomFactor !== 1) this.#showZoom();
    await this.#bridge.attach(protocol);
    this.#navigation.begin(protocol);
    this.#attached.resolve(protocol);
  }

  /** Whether the listeners keep a key from the page, which waits for the answer. */
  keepsKey(key: KeyPress, secret: string | undefined): boolean {
    if (secret !== this.#secret) return false;
    const { type, ...combination } = key;
    // The page itself knows these. The frames in it ask about every key that may be a command.
    if (!this.#bridge.reserves(combination)) return !emitRefusable(this.#key, key);
    if (type === 'down') this.#reservedKey.emit(combination);
    return true;
  }

  get zoomFactor(): number {
    return this.#zoomFactor;
  }

  set zoomFactor(factor) {
    this.#zoomFactor = factor;
    this.#showZoom();
  }

  /** "#rrggbb" or "#rrggbbaa": what a document has that does not say. */
  setBackgroundColor(color: string): void {
    const [r = 255, g = 255, b = 255, a = 255] = (color.match(/[0-9a-f]{2}/gi) ?? []).map((part) =>
      Number.parseInt(part, 16),
    );
    this.#attached.promise.then(
      (protocol) =>
        protocol.post('Emulation.setDefaultBackgroundColorOverride', {
          color: { r, g, b, a: a / 255 },
        }),
      () => {},
    );
  }

  /** The window fills its screen: its edges have nothing to pull at. */
  setStretched(stretched: boolean): void {
    this.#bridge.setStretched(stretched);
  }

  /** The page has this much room now. */
  fit(size: Size): void {
    this.#size = size;
    if (this.#zoomFactor !== 1) this.#showZoom();
  }

  /** Pages of the web have no bridge, and pages from elsewhere only what they are given. */
  allowsScheme(scheme: string): boolean {
    return this.site?.schemes.includes(scheme) ?? this.#with.bridgeScript !== undefined;
  }

  allows(url: string): boolean {
    return this.session.allows(url);
  }

  async allowsFile(url: string): Promise<boolean> {
    return (await this.#with.options.mayLoadFile?.(url)) ?? false;
  }

  /** The application's own documents show what the web has only once the user has asked for it. */
  allowsPicture({ host }: URL, mark: string): boolean {
    return this.#pictureHosts.has(`${host}#${mark}`) || !this.#with.isOwnFile(this.url);
  }

  /** A script that saves files unasked could fill the user's folder, or leave something there. */
  allowsDownload(url: string): boolean {
    const isMadeHere = /^(blob|data):/.test(url);
    return this.session.allowsDownload(url, this.isPressed) ?? (this.isPressed && isMadeHere);
  }

  allowsRedirect(url: string, frameId: string): boolean {
    return this.#navigation.allowsRedirect(url, frameId);
  }

  allowsDocument(url: string, frameId: string): boolean {
    const allowed = this.#navigation.allowsDocument(url, frameId);
    if (allowed && this.#inSession) this.session.prepare(url, this.#inSession);
    return allowed;
  }

  /** The process behind the page ended by itself. */
  gone(reason: string, exitCode: number): void {
    if (this.isDestroyed) return;
    this.#bridge.processEnded();
    this.notifier.end();
    this.#navigation.fail(`the page's process ended (${reason})`);
    this.#gone.emit({ reason, exitCode });
  }

  destroyed(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.notifier.end();
    this.#stopTheme();
    this.#bridge.forget();
    this.#navigation.end();
    const closed = new CodedError('TARGET_GONE', 'the page was closed');
    this.#attached.reject(closed);
    this.#target.reject(closed);
    this.#destroyed.emit();
  }

  load(address: string): Promise<void> {
    this.#worked.emit();
    return this.#navigation.load(address);
  }

  async loadFile(path: string, query?: Record<string, string>): Promise<void> {
    await access(path);
    return this.load(this.#with.fileAddress(path, query, this.site));
  }

  reload({ ignoreCache = false } = {}): void {
    this.#worked.emit();
    this.#navigation.reload(ignoreCache);
  }
  stop(): void {
    this.#navigation.stop();
  }
  goBack(): void {
    this.#navigation.travel(-1);
  }
  goForward(): void {
    this.#navigation.travel(1);
  }

  close(): void {
    if (!this.isDestroyed) this.#with.end();
  }

  send(channel: string, payload?: unknown): void {
    this.#bridge.push(channel, payload);
  }

  async responds(withinMs: number): Promise<boolean> {
    const answered = this.#attached.promise.then(async (protocol) => {
      await protocol.send('Runtime.evaluate', { expression: '0' });
      return true;
    });
    // One whose process has ended, or that is closed, does not hang.
    const answer = answered.catch(() => true);
    const late = sleep(withinMs, false, { ref: false });
    return (
      (await Promise.race([answer, late])) || this.question !== undefined || this.devTools.isOpen
    );
  }

  answer(accept: boolean): void {
    if (this.question) this.#protocol?.post('Page.handleJavaScriptDialog', { accept });
    this.question = undefined;
  }

  async evaluate(script: string): Promise<unknown> {
    const protocol = await this.#attached.promise;
    const { result, exceptionDetails } = await protocol.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new CodedError('SCRIPT_FAILED', reasonOf(exceptionDetails));
    return result.value;
  }

  /** Takes a picture of the page, as a PNG. */
  async picture(): Promise<Buffer> {
    const protocol = await this.#attached.promise;
    const { data } = await protocol.send('Page.captureScreenshot', { optimizeForSpeed: true });
    return Buffer.from(data, 'base64');
  }

  reserveKeys(keys: readonly KeyCombination[]): void {
    this.#bridge.reserveKeys(keys);
  }

  focus(): void {
    this.#windowMessage.emit(['touch']);
  }

  pressKey({ code, alt, control, meta, shift }: KeyCombination): void {
    this.focus();
    const modifiers = (alt ? 1 : 0) | (control ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0);
    const [, sign] = /^(?:Key|Digit)(.)$/.exec(code) ?? [];
    const key = sign ? (shift ? sign : sign.toLowerCase()) : code;
    const windowsVirtualKeyCode = sign?.charCodeAt(0) ?? 0;
    for (const type of ['rawKeyDown', 'keyUp'] as const) {
      const press = { type, code, key, modifiers, windowsVirtualKeyCode };
      this.#protocol?.post('Input.dispatchKeyEvent', press);
    }
  }

  edit(command: EditCommand): void {
    this.#protocol?.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  setWindowOpenHandler(handler: (address: string) => 'deny' | 'external'): void {
    this.#windowOpen = handler;
  }

  /** The page has opened a window for the address, which the browser allows once for each press. */
  hasOpened(address: string): void {
    this.pressedAt = Date.now();
    this.#windowWanted(address);
  }

  /** The page, or the user on it, wants another window for the address. */
  #windowWanted(address: string): void {
    if (this.#windowOpen(address) === 'external') {
      this.#with.openExternal(address).catch(() => {});
    }
  }

  #hear(message: PageNews): void {
    const { theme } = this.#with;
    if (message[0] === 'press' || message[0] === 'touch') this.pressedAt = Date.now();
    // Whoever works in the page through the protocol leaves the keyboard to the user.
    const takesKeyboard = message[0] === 'touch' || (message[0] === 'focus' && message[1]);
    if (takesKeyboard && this.debugger.isPressing) return;
    if (message[0] === 'notice') this.notifier.hear(message[1], message[2]);
    else if (message[0] === 'open') this.#windowWanted(message[1]);
    else if (message[0] === 'key') this.#reservedKey.emit(message[1]);
    else if (message[0] === 'refused') this.#requestRefused.emit(message[1]);
    else if (message[0] === 'screen') this.#with.screenChanged();
    else if (message[0] === 'pictures') this.#pictureHosts.add(message[1]);
    else if (message[0] === 'title') {
      this.title = message[1];
      this.#titleChanged.emit(message[1]);
    } else if (message[0] === 'dark') {
      if (theme.source === 'system') theme.systemIs(message[1]);
    } else if (message[0] !== 'press') this.#windowMessage.emit(message);
  }

  /** The protocol has no zoom, but it can show a smaller page enlarged, which is the same. */
  #showZoom(): void {
    const scale = this.#zoomFactor;
    if (scale === 1) this.#protocol?.post('Emulation.clearDeviceMetricsOverride');
    else {
      this.#protocol?.post('Emulation.setDeviceMetricsOverride', {
        width: Math.round(this.#size.width / scale),
        height: Math.round(this.#size.height / scale),
        deviceScaleFactor: 0,
        mobile: false,
        scale,
        dontSetVisibleSize: true,
      });
    }
  }

  #showTheme(): void {
    const { source } = this.#with.theme;
    const value = source === 'system' ? '' : source;
    this.#protocol?.post('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    });
  }
}
