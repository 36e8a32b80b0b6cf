import { CodedError } from '#shared/errors';
import type { Refusable } from '../../contract/events.ts';
import type { Navigation } from '../../contract/pages.ts';
import { Emitter, emitRefusable } from '../../support/emitter.ts';
import { type Settleable, settleable } from '../../support/settleable.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import { BLANK_PAGE } from './files.ts';

interface Loading extends Settleable<void> {
  address: string;
  /** The document that is awaited; unknown until the browser has begun. */
  loaderId: string | undefined;
  /** The next document to arrive is the one. */
  isUnderway: boolean;
}

const ABORTED = 'net::ERR_ABORTED';
const ABORTED_CODE = -3;
const FAILED_CODE = -2;

const loadError = (address: string, description: string) =>
  new CodedError('LOAD_FAILED', `${description} loading ${address}`, { url: address });

/** Which document a page shows, and how it gets to the next one. */
export class PageNavigation {
  readonly #protocol = settleable<ProtocolSession>();
  readonly #firstAddress = settleable<string>();
  #frameId = '';
  #loading: Loading | undefined;
  /** The document that has finished loading. */
  #loadedId = '';
  /** The document that stands where the page went by itself, and nothing is there. */
  #failed: { loaderId: string; url: string } | undefined;
  /** The next document is one that was asked for here: the listeners are not asked about it. */
  #isOwn = false;
  #isLeaving = false;
  #document = new AbortController();

  url = '';
  isLoading = false;
  canGoBack = false;
  canGoForward = false;

  readonly willNavigate = new Emitter<Refusable & { url: string; isMainFrame: boolean }>();
  readonly started = new Emitter<Navigation>();
  readonly redirected = new Emitter<Refusable & Navigation>();
  readonly navigated = new Emitter<Navigation>();
  readonly loadStarted = new Emitter();
  readonly loadFinished = new Emitter();
  readonly settled = new Emitter();
  readonly loadFailed = new Emitter<{
    code: number;
    description: string;
    url: string;
    isMainFrame: boolean;
  }>();
  readonly firstPaint = new Emitter();

  /** The first address that the page is to load. */
  get firstAddress(): Promise<string> {
    return this.#firstAddress.promise;
  }

  /** Aborted when the document goes away. */
  get signal(): AbortSignal {
    return this.#document.signal;
  }

  /** The document is being left for another one: asking its user is not about closing. */
  get isLeaving(): boolean {
    return this.#isOwn || this.#isLeaving;
  }

  /** Before the page runs. The browser is on its way to `openedAt` already. */
  listen(protocol: ProtocolSession, frameId: string, openedAt: string): void {
    this.#frameId = frameId;
    if (this.#loading?.address === openedAt) this.#loading.isUnderway = true;
    this.#isOwn = true;
    const isMain = (frame: string) => frame === frameId;

    protocol.on('Page.frameStartedNavigating', ({ frameId: frame, url, navigationType }) => {
      const isInPage = /sameDocument/i.test(navigationType);
      // The developer tools load the page anew without having asked for it.
      if (isMain(frame) && !isInPage) this.#isLeaving = true;
      this.started.emit({ url, isMainFrame: isMain(frame), isInPage });
    });
    // When the page itself wants to go, its user is asked before it starts.
    protocol.on('Page.frameRequestedNavigation', ({ frameId: frame }) => {
      if (isMain(frame)) this.#isLeaving = true;
    });
    let question = '';
    protocol.on('Page.javascriptDialogOpening', ({ type }) => {
      question = type;
    });
    protocol.on('Page.javascriptDialogClosed', ({ result }) => {
      if (question !== 'beforeunload' || result) return;
      this.#isOwn = false;
      this.#isLeaving = false;
    });
    protocol.on('Page.frameStartedLoading', ({ frameId: frame }) => {
      if (!isMain(frame) || this.isLoading) return;
      this.isLoading = true;
      this.loadStarted.emit();
    });
    protocol.on('Page.frameStoppedLoading', ({ frameId: frame }) => {
      if (!isMain(frame)) return;
      this.isLoading = false;
      this.#isLeaving = false;
      this.#readHistory(protocol);
    });
    protocol.on('Page.frameNavigated', ({ frame }) => {
      const isMainFrame = isMain(frame.id);
      // Set when the document only tells that the wanted one cannot be had.
      const { unreachableUrl } = frame;
      const url = unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
      // Failures of `load` are told by its own promise.
      const isFailure = unreachableUrl !== undefined && !this.#loading;
      if (isMainFrame) {
        this.#failed = isFailure ? { loaderId: frame.loaderId, url } : undefined;
        this.#arrive(url, frame.loaderId);
      }
      const isErrorPage = unreachableUrl !== undefined;
      this.navigated.emit({
        url,
        isMainFrame,
        isInPage: false,
        ...(isErrorPage && { isErrorPage }),
      });
    });
    protocol.on('Page.navigatedWithinDocument', ({ frameId: frame, url }) => {
      if (isMain(frame)) {
        this.url = url;
        this.#readHistory(protocol);
      }
      this.navigated.emit({ url, isMainFrame: isMain(frame), isInPage: true });
    });
    protocol.on('Page.lifecycleEvent', ({ frameId: frame, name, loaderId }) => {
      // The blank page of a new window counts as no page.
      if (!isMain(frame) || this.url === BLANK_PAGE) return;
      if (name === 'firstPaint') this.firstPaint.emit();
      if (name !== 'load') return;
      this.#loadedId = loaderId;
      if (this.#failed?.loaderId === loaderId) this.#tellFailure(protocol, this.#failed.url);
      if (this.#loading?.loaderId === loaderId) {
        this.#loading.resolve();
        this.#loading = undefined;
      }
      this.loadFinished.emit();
    });
    protocol.post('Page.enable');
    protocol.post('Page.setLifecycleEventsEnabled', { enabled: true });
  }

  /** The page may run: what was to be loaded is loaded now. */
  begin(protocol: ProtocolSession): void {
    this.#protocol.resolve(protocol);
  }

  /** Ends a load that can no longer succeed. */
  fail(description: string): void {
    const loading = this.#loading;
    this.#loading = undefined;
    loading?.reject(loadError(loading.address, description));
  }

  end(): void {
    this.#document.abort();
    this.fail('the page was closed');
  }

  /** Whether a document's request may follow its server. */
  allowsRedirect(url: string, frameId: string): boolean {
    const isMainFrame = frameId === this.#frameId;
    return emitRefusable(this.redirected, { url, isMainFrame, isInPage: false });
  }

  /** Whether a document may load in a frame of the page. */
  allowsDocument(url: string, frameId: string): boolean {
    const isMainFrame = frameId === this.#frameId;
    // Chromium 150 can lose track of a document that comes right after another.
    if (isMainFrame && url === BLANK_PAGE && this.#loading) return false;
    if (isMainFrame && this.#isOwn) return true;
    return emitRefusable(this.willNavigate, { url, isMainFrame });
  }

  async load(address: string): Promise<void> {
    this.fail(ABORTED);
    const loading: Loading = {
      ...settleable<void>(),
      address,
      loaderId: undefined,
      isUnderway: false,
    };
    this.#loading = loading;
    this.#firstAddress.resolve(address);
    const protocol = await Promise.race([this.#protocol.promise, loading.promise]);
    if (!protocol || this.#loading !== loading) return loading.promise;
    if (loading.isUnderway) return loading.promise;
    this.#isOwn = true;
    const { loaderId, errorText } = await protocol.send('Page.navigate', { url: address });
    if (errorText) {
      this.#isOwn = false;
      const code = errorText === ABORTED ? ABORTED_CODE : FAILED_CODE;
      this.loadFailed.emit({ code, description: errorText, url: address, isMainFrame: true });
      this.fail(errorText);
    } else if (!loaderId || loaderId === this.#loadedId) {
      // Loaded already, or only the anchor changes and the document stays.
      this.#isOwn = false;
      loading.resolve();
    } else loading.loaderId = loaderId;
    return loading.promise;
  }

  async reload(ignoreCache: boolean): Promise<void> {
    const protocol = await this.#protocol.promise;
    this.#isOwn = true;
    protocol.post('Page.reload', { ignoreCache });
  }

  async stop(): Promise<void> {
    (await this.#protocol.promise).post('Page.stopLoading');
  }

  /** Goes through the history: back for a negative number. */
  async travel(steps: number): Promise<void> {
    const protocol = await this.#protocol.promise;
    const history = await protocol.send('Page.getNavigationHistory').catch(() => undefined);
    const entry = history?.entries[history.currentIndex + steps];
    if (!entry) return;
    this.#isOwn = true;
    protocol.post('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /** The main frame shows another document. */
  #arrive(url: string, loaderId: string): void {
    this.url = url;
    // On a busy machine the empty page of a new window arrives after the first one was asked for.
    this.#isOwn = url === BLANK_PAGE && this.#loading !== undefined;
    this.#document.abort();
    this.#document = new AbortController();
    if (!this.#loading) return;
    if (this.#loading.isUnderway) this.#loading.loaderId ??= loaderId;
    else if (this.#loading.loaderId && this.#loading.loaderId !== loaderId) this.fail(ABORTED);
  }

  /** Tells of a failure with the reason that its document, which has loaded, shows the user. */
  async #tellFailure(protocol: ProtocolSession, url: string): Promise<void> {
    this.#failed = undefined;
    const expression = `document.querySelector('.error-code')?.textContent`;
    const answer = await protocol.send('Runtime.evaluate', { expression }).catch(() => undefined);
    const shown = String(answer?.result.value ?? 'ERR_FAILED');
    // The browser goes on looking for the reason of what is this failure in any case.
    const description = `net::${shown.startsWith('DNS_PROBE') ? 'ERR_NAME_NOT_RESOLVED' : shown}`;
    this.loadFailed.emit({ code: FAILED_CODE, description, url, isMainFrame: true });
  }

  async #readHistory(protocol: ProtocolSession): Promise<void> {
    const history = await protocol.send('Page.getNavigationHistory').catch(() => undefined);
    if (!history) return;
    const { entries, currentIndex } = history;
    const before = entries[currentIndex - 1];
    this.canGoBack = before !== undefined && before.url !== BLANK_PAGE;
    this.canGoForward = currentIndex < entries.length - 1;
    this.settled.emit();
  }
}
