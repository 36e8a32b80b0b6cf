import { dirname } from 'node:path';
import { inTime } from '#main/core';
import type {
  BrowserSession,
  EmbeddedView,
  KeyCombination,
  Page,
  PageQuestion,
  Rectangle,
  ShellWindow,
  Windows,
} from '#platform';
import { messageOf } from '#shared/errors';
import type { BrowserState } from '#shared/ipc';
import { isAllowedHttpUrl, parseAllowedExternalUrl } from '#shared/network';
import { stringOf } from '#shared/values';
import { fileWithin, isFileAddress, targetOf } from './addresses.ts';
import { createLiveReload } from './live-reload.ts';
import { actionOf, PAGE_KEYS } from './page-keys.ts';

export type PaneAction = 'back' | 'forward' | 'reload' | 'stop';

/** The page's place in the window, and what lies over it, in the window's pixels. */
export interface PanePlace {
  window: ShellWindow;
  bounds: Rectangle;
  holes: readonly Rectangle[];
}

export interface PaneOptions {
  windows: Pick<Windows, 'createView'>;
  session: BrowserSession;
  /** Opens an address in the program that the user has for it. */
  openExternal(address: string): Promise<void>;
  /** Opens a file or folder of the project in the same way. */
  openFile(path: string): Promise<unknown>;
  /** The keys that belong to the window, also while the page has the keyboard. */
  windowKeys(): KeyCombination[];
  /** Whether the page has the keyboard still after such a key. */
  leavesKeyboard(key: KeyCombination): boolean;
  /** The user wants to type another address; the key leads there. */
  onAddressKey(key: KeyCombination): void;
  /** Whether the user types into the frame around the page, or has pressed one of its buttons. */
  isFrameUsed(): boolean;
  /** Called when the answer of `state` has changed. */
  onChange(): void;
  /** The page wants a window of its own for an address that may be opened. */
  onOpenUrl(url: string): void;
}

interface Loading {
  name: 'loading';
  target: string;
  /** Ends the wait: with the reason of a failure, or without one. */
  end(reason?: string): void;
}

type Phase =
  { name: 'empty' } | Loading | { name: 'shown' } | { name: 'failed'; url: string; reason: string };

const PATIENCE_MS = 15_000;
/** A page that gives no sign of life for so long hangs. */
const SILENCE_MS = 5_000;
/** A page may be busy for so long before anything is said about it. */
const REST_MS = 500;
/** So long, the user may think about whether to leave a page. */
const ANSWER_MS = 20_000;
const GLANCE_MS = 500;
/** A page that asks more often than this does not let go. */
const MAX_QUESTIONS = 3;
/** The room that the browser takes for what a page asks, whatever the page's own is. */
const QUESTION_WIDTH = 480;
/** Size of a page that was never on screen, so that the agent can look at it all the same. */
const UNSEEN: Rectangle = { x: 0, y: 0, width: 1280, height: 800 };
const PAPER = '#ffffff';
const ABORTED = 'ERR_ABORTED';
/** Why an address is not opened: the page before goes on asking its user, and keeps its place. */
const HELD_BACK = 'held back';

const withoutAnchor = (url: string) => url.replace(/#.*/s, '');

/** The browser's name of a failure, such as "ERR_CONNECTION_REFUSED" or "HTTP 500", else its words. */
const reasonOf = (words: string) =>
  /\bERR_\w+/.exec(words)?.[0] ?? words.replace(/^net::HTTP ERROR /, 'HTTP ');

/** Reaches further to the left, as far as a question needs it. */
function widened({ x, width, ...rest }: Rectangle): Rectangle {
  const right = x + width;
  const left = Math.max(0, Math.min(x, right - QUESTION_WIDTH));
  return { ...rest, x: left, width: right - left };
}

/** Runs in the page of a local file. */
const FILES_OF_PAGE = `[...document.querySelectorAll('link[href], [src]')].map(
  ({ href, src }) => src || href,
)`;

/** Whether a page lets another document come in its place. It may ask its user something before. */
async function letsGo(page: Page, withinMs: number): Promise<boolean> {
  // While the browser waits for a server, the page that still stands there answers nothing.
  page.stop();
  let stopAnswering = () => {};
  const asksAgainAndAgain = new Promise<false>((resolve) => {
    let asked = 0;
    const answer = ({ type }: PageQuestion) => {
      asked += 1;
      if (asked > MAX_QUESTIONS) resolve(false);
      else page.answer(type === 'beforeunload');
    };
    stopAnswering = page.onQuestion(answer);
    if (page.question) answer(page.question);
  });
  try {
    return await Promise.race([page.responds(withinMs), asksAgainAndAgain]);
  } finally {
    stopAnswering();
  }
}

/** One page of the built-in browser. It shows the web, and files of one folder. */
export class BrowserPane {
  readonly #options: PaneOptions;
  readonly #liveReload = createLiveReload(() => {
    // A reload now would cut off what has just been asked for.
    if (this.#phase.name === 'loading' || this.isHeld) return false;
    if (!this.page || !isFileAddress(this.page.url)) return true;
    this.#isOutdated = true;
    void this.#reload(this.page);
    return true;
  });
  #view: EmbeddedView | undefined;
  #window: ShellWindow | undefined;
  /** The last place, to skip repeats. */
  #place = '';
  #phase: Phase = { name: 'empty' };
  #fileRoot: string | undefined;
  /** The page's files have changed since it was loaded. */
  #isOutdated = false;
  /** Whether there is a document, whatever has failed since. */
  #hasDocument = false;

  constructor(options: PaneOptions) {
    this.#options = options;
  }

  get page(): Page | undefined {
    return this.#view?.page;
  }

  /** Nothing before the first navigation. */
  get state(): BrowserState | undefined {
    const phase = this.#phase;
    if (phase.name === 'empty') return undefined;
    const { url = '', title = '', isLoading = false } = this.page ?? {};
    const { canGoBack = false, canGoForward = false } = this.page ?? {};
    const history = { canGoBack: canGoBack || this.#isCovered, canGoForward };
    if (phase.name === 'failed') {
      return { url: phase.url, title, isLoading: false, loadError: phase.reason, ...history };
    }
    if (phase.name === 'loading') {
      return { url: phase.target, title, isLoading: true, ...history };
    }
    return { url, title, isLoading, ...history };
  }

  /** Whether there is a page to look at. While the next one loads, that is the one before. */
  get isShowable(): boolean {
    return this.#hasDocument && this.#phase.name !== 'failed';
  }

  /** The user is asked whether to leave what they have written in the page. */
  get isHeld(): boolean {
    return this.page?.question?.type === 'beforeunload';
  }

  /** A document stands behind the news of a failure. */
  get #isCovered(): boolean {
    return this.#hasDocument && this.#phase.name === 'failed';
  }

  /**
   * Goes to an address, or to a file in the folder that `findRoot` answers. Answers what is there
   * once it shows, and nothing when it failed or something else was asked for meanwhile.
   */
  async navigateAndWait(
    text: string,
    findRoot: () => Promise<string | undefined> = async () => undefined,
  ): Promise<BrowserState | undefined> {
    const loading = this.#begin(text.trim());
    const root = await findRoot();
    if (this.#phase !== loading) return undefined;
    if (root) this.#fileRoot = root;
    const target = await targetOf(text, this.#fileRoot);
    if (this.#phase !== loading) return undefined;
    if ('refusal' in target) return this.#fail(text, target.refusal);

    loading.target = target.address;
    if (!isFileAddress(target.address)) this.#liveReload.end();
    this.#options.onChange();
    await this.#endHanging();
    if (this.#phase !== loading) return undefined;
    let reason = await this.#load(this.#ensureView(), loading);
    if (this.#phase === loading && reason === HELD_BACK) {
      this.#discard();
      reason = await this.#load(this.#ensureView(), loading);
    }
    if (this.#phase !== loading) return undefined;
    if (reason !== undefined) return this.#fail(loading.target, reason);
    this.#phase = { name: 'shown' };
    this.#options.onChange();
    return this.state;
  }

  action(action: PaneAction): void {
    if (this.isHeld) {
      this.focus();
      return;
    }
    const phase = this.#phase;
    if (action === 'stop' && phase.name === 'loading') {
      this.#fail(phase.target, ABORTED);
      phase.end();
    }
    if (action === 'reload' && phase.name === 'failed') {
      void this.navigateAndWait(phase.url);
      return;
    }
    if (action === 'back' && this.#isCovered) {
      this.#phase = { name: 'shown' };
      this.#options.onChange();
      return;
    }
    const { page } = this;
    if (!page) return;
    if (action === 'stop') page.stop();
    else if (action === 'reload') void this.#reload(page);
    else if (action === 'back' && page.canGoBack) page.goBack();
    else if (action === 'forward' && page.canGoForward) page.goForward();
  }

  async openExternal(): Promise<void> {
    const { url = '' } = this.state ?? {};
    const { openExternal, openFile } = this.#options;
    const address = parseAllowedExternalUrl(url);
    const file = await fileWithin(url, this.#fileRoot);
    if (address) await openExternal(address);
    else if (file) await openFile(file);
  }

  show({ window, bounds: own, holes }: PanePlace): void {
    if (!this.#view) return;
    if (this.#window && this.#window !== window) this.hide();
    const bounds = this.#view.page.question ? widened(own) : own;
    const place = JSON.stringify([bounds, holes]);
    if (place !== this.#place) {
      this.#place = place;
      this.#view.setBounds(bounds);
      this.#view.setHoles(holes);
    }
    if (window.views.all.at(-1) !== this.#view) window.views.add(this.#view);
    if (!this.#window) {
      this.#view.page.reserveKeys([...PAGE_KEYS, ...this.#options.windowKeys()]);
    }
    this.#window = window;
  }

  /** Whether the user types there now. */
  get hasKeyboard(): boolean {
    return this.#view?.isFocused ?? false;
  }

  /** Gives the page the keyboard. False while it has no place on the screen. */
  focus(): boolean {
    if (!this.#view || !this.#window) return false;
    this.#view.focus();
    return true;
  }

  hide(): void {
    this.#stay();
    if (this.#view) this.#window?.views.remove(this.#view);
    this.#window = undefined;
  }

  dispose(): void {
    this.#begin('');
    this.#phase = { name: 'empty' };
    this.#discard();
  }

  /** Begins to load; any loading before is over. */
  #begin(target: string): Loading {
    const before = this.#phase;
    const loading: Loading = { name: 'loading', target, end() {} };
    this.#phase = loading;
    if (before.name === 'loading') before.end();
    return loading;
  }

  #fail(url: string, reason: string): undefined {
    this.#phase = { name: 'failed', url, reason };
    this.#options.onChange();
  }

  async #reload(page: Page): Promise<void> {
    // A page that asks its user something may go on asking.
    const isCalm = page.question === undefined && (await letsGo(page, REST_MS));
    if (this.page !== page) return;
    if (isCalm) page.reload({ ignoreCache: isFileAddress(page.url) });
    else await this.navigateAndWait(page.url);
  }

  /** Takes away a page whose scripts run without an end: no other document could come in its place. */
  async #endHanging(): Promise<void> {
    const { page } = this;
    if (!page || (await letsGo(page, SILENCE_MS))) return;
    if (this.page === page) this.#discard();
  }

  /** Settles when the document is there, or with the reason why it is not. */
  async #load(page: Page, loading: Loading): Promise<string | undefined> {
    const { target } = loading;
    const places = new Set([withoutAnchor(target)]);
    let resolve: Loading['end'] = () => {};
    const outcome = new Promise<string | undefined>((settle) => {
      resolve = settle;
    });
    loading.end = resolve;
    const stopHearing = page.onQuestion(({ type }) => {
      if (type !== 'beforeunload') resolve(HELD_BACK);
    });
    const listening = [
      stopHearing,
      page.onRedirected(({ url, isMainFrame }) => {
        if (isMainFrame) places.add(withoutAnchor(url));
      }),
      page.onNavigated(({ url, isMainFrame, isErrorPage }) => {
        if (isMainFrame) stopHearing();
        if (isMainFrame && !isErrorPage && places.has(withoutAnchor(url))) resolve(undefined);
      }),
    ];
    const timeout = setTimeout(resolve, PATIENCE_MS, 'ERR_TIMED_OUT');
    page.load(target).then(
      () => resolve(undefined),
      (error) => resolve(reasonOf(messageOf(error))),
    );
    try {
      return await outcome;
    } finally {
      clearTimeout(timeout);
      for (const stop of listening) stop();
    }
  }

  #ensureView(): Page {
    if (this.#view) return this.#view.page;
    const { windows, session } = this.#options;
    const view = windows.createView({
      session,
      backgroundThrottling: true,
      backgroundColor: PAPER,
      mayLoadFile: async (address) => (await fileWithin(address, this.#fileRoot)) !== null,
      mayAskToStay: () => this.#mayAskToStay(),
      title: 'Browser',
      // As a window of its own it leaves the address bar in sight, which has another one.
      position: { x: 80, y: 176 },
    });
    view.setBounds(UNSEEN);
    this.#place = '';
    this.#view = view;
    this.#follow(view.page);
    return view.page;
  }

  /** Whether the user works in the page, or in the frame around it. */
  get #isUsed(): boolean {
    return this.hasKeyboard || this.#options.isFrameUsed();
  }

  /** Whether a page may ask: not while the user is busy elsewhere, nor when the application loads it. */
  #mayAskToStay(): boolean {
    return !!this.#window && this.#isUsed && !this.#isOutdated && this.#phase.name !== 'loading';
  }

  /** Leaves the page as it is, if its user was asked about that. */
  #stay(): void {
    if (this.isHeld) this.page?.answer(false);
  }

  /**
   * Answers a question for a user who turns away from it, and so wants to stay, or does not see it:
   * another window may lie over it. Up to the answer, no window of the application takes keys or clicks.
   */
  #watchQuestion(page: Page): void {
    const askedAt = Date.now();
    const watching = setInterval(() => {
      if (page.question?.type !== 'beforeunload') clearInterval(watching);
      else if (!this.#isUsed || Date.now() - askedAt > ANSWER_MS) this.#stay();
    }, GLANCE_MS).unref();
  }

  #follow(page: Page): void {
    const tell = () => {
      if (this.#phase.name !== 'loading') this.#options.onChange();
    };
    page.onLoadStarted(tell);
    page.onSettled(tell);
    page.onTitleChanged(tell);
    // An agent that works in the page answers at once: its user sees nothing of that.
    page.onQuestion(() => queueMicrotask(tell));
    page.onQuestion(() => this.#watchQuestion(page));
    page.onAnswered(tell);
    page.onLoadFinished(() => void this.#followFiles(page));
    page.onReservedKey((key) => {
      const action = actionOf(key);
      if (action === 'address') this.#options.onAddressKey(key);
      else if (action) this.action(action);
      else {
        this.#window?.page.pressKey(key);
        if (this.#options.leavesKeyboard(key)) this.focus();
      }
    });

    // A press of the user opens one window at most: a script could want any number.
    let openedFor = 0;
    page.setWindowOpenHandler((address) => {
      const url = parseAllowedExternalUrl(address);
      if (!url || !page.isPressed || page.pressedAt === openedFor) return 'deny';
      openedFor = page.pressedAt;
      this.#options.onOpenUrl(url);
      return 'deny';
    });
    page.onWillNavigate(({ url, isMainFrame, refuse }) => {
      if (isMainFrame && !isFileAddress(url) && !isAllowedHttpUrl(url)) refuse();
    });
    page.onNavigated(({ url, isMainFrame, isInPage, isErrorPage }) => {
      if (!isMainFrame) return;
      // The last press on the page before has led to this one.
      if (!isInPage) openedFor = page.pressedAt;
      this.#hasDocument = !isErrorPage;
      this.#isOutdated = false;
      const phase = this.#phase;
      if (phase.name === 'loading') return;
      // A server that was given up may answer after all.
      if (!isErrorPage) this.#phase = { name: 'shown' };
      else if (phase.name !== 'failed' || phase.url !== url) {
        this.#phase = { name: 'failed', url, reason: 'ERR_FAILED' };
      }
      this.#options.onChange();
    });
    page.onLoadFailed(({ url, description, isMainFrame }) => {
      const phase = this.#phase;
      if (!isMainFrame || phase.name !== 'failed' || phase.url !== url) return;
      this.#fail(url, reasonOf(description));
    });

    const lose = (reason: string) => {
      if (this.page !== page) return;
      const url = this.state?.url || page.url;
      const phase = this.#phase;
      this.#discard();
      if (phase.name === 'loading') phase.end(reason);
      else this.#fail(url, reason);
    };
    page.onGone(() => lose('PAGE_GONE'));
    page.onDestroyed(() => lose('PAGE_CLOSED'));
  }

  /** Watches the folders of a local page and of what it has loaded. */
  async #followFiles(page: Page): Promise<void> {
    const own = await fileWithin(page.url, this.#fileRoot);
    if (this.page !== page) return;
    if (!own) {
      this.#liveReload.end();
      return;
    }
    // A page that asks its user something tells of its files only after the answer.
    const telling = page.evaluate(FILES_OF_PAGE).catch(() => []);
    const names = await inTime(telling, page.question ? 0 : SILENCE_MS);
    if (this.page !== page) return;
    const files = await Promise.all(
      (Array.isArray(names) ? names : []).map((name) => fileWithin(stringOf(name), this.#fileRoot)),
    );
    if (this.page !== page) return;
    const folders = [own, ...files].flatMap((file) => (file ? dirname(file) : []));
    this.#liveReload.follow([...new Set(folders)]);
  }

  #discard(): void {
    this.#liveReload.end();
    this.hide();
    const view = this.#view;
    this.#view = undefined;
    this.#hasDocument = false;
    view?.destroy();
  }
}
