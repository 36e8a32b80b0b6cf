import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page, PageOptions } from '../contract/pages.ts';
import { Emitter } from '../support/emitter.ts';
import { settleable } from '../support/settleable.ts';
import type { NewTarget, Targets } from './browser/targets.ts';
import type { TrafficSource } from './browser/traffic.ts';
import type { OpenOptions, RunningBrowser } from './desktop/window-system.ts';
import { BLANK_PAGE, isFileAddress } from './page/files.ts';
import { ChromiumPage, type PageCollaborators } from './page/page.ts';
import { ChromiumSession } from './sessions.ts';

/** How long a new page waits to be told what to load. */
const FIRST_ADDRESS_TIMEOUT_MS = 100;

const PAINT_TIME = 200;

/** How long a window that a page has opened may take to ask for its document. */
const WINDOW_ASKS_MS = 500;

const NOTHING_ALLOWED: TrafficSource = {
  allows: () => false,
  allowsFile: async () => false,
  allowsScheme: () => false,
  allowsDocument: () => false,
  allowsRedirect: () => false,
  allowsPicture: () => false,
  keepsKey: () => false,
  site: undefined,
  signal: new AbortController().signal,
};

/** Once: when the page has painted, or should have but nobody lets it while it is hidden. */
export function whenPainted(page: ChromiumPage, painted: () => void): void {
  const stops = [
    page.onFirstPaint(() => finish()),
    page.onLoadFinished(() => setTimeout(finish, PAINT_TIME).unref()),
  ];
  const finish = () => {
    if (stops.length === 0) return;
    for (const stop of stops.splice(0)) stop();
    painted();
  };
}

export interface PagesOptions {
  /** The running browser; starts one when there is none. */
  browser(): Promise<RunningBrowser>;
  defaultSession: ChromiumSession;
  /** True without a display: nobody sees a page's own dialogs. */
  isHeadless: boolean;
  shared: Pick<
    PageCollaborators,
    | 'requests'
    | 'theme'
    | 'fileAddress'
    | 'isOwnFile'
    | 'openExternal'
    | 'screenChanged'
    | 'leaveNotices'
  >;
}

/** The carrier of a page: a window, or a place in one. */
export interface PageCarrier<Native> {
  options: PageOptions;
  appearance: PageCollaborators['appearance'];
  /** Opens on the screen. Called for one page at a time. */
  open(options: OpenOptions, page: ChromiumPage): Promise<{ target: NewTarget; native: Native }>;
  opened(native: Native): void;
  /** The user closes the page. */
  mayClose(): boolean;
  /** The application closes the page. */
  close(): void;
  /** The page is gone, whoever closed it; or the browser could not open it. */
  ended(): void;
}

/** The pages of the application, and the browser's own that belong to them. */
export class ChromiumPages {
  readonly #with: PagesOptions;
  readonly #frames = new Map<string, ChromiumPage>();
  /** Windows that pages have opened, as long as they are there. */
  readonly #refused = new Map<string, TrafficSource>();
  readonly #created = new Emitter<Page>();
  readonly onCreated = this.#created.event;
  readonly #saved = new Emitter<string>();
  readonly onSaved = this.#saved.event;
  /** Pages open one after the other, which is how the system's windows are told apart. */
  #opening: Promise<unknown> = Promise.resolve();
  #lastId = 0;

  constructor(options: PagesOptions) {
    this.#with = options;
  }

  /** The page that a frame belongs to. */
  sourceOf(frameId: string): TrafficSource | undefined {
    return this.#frames.get(frameId) ?? this.#refused.get(frameId);
  }

  /**
   * A page has opened a window by itself: it gets none, but the application hears of the address. That
   * shows only when the window asks for its document, which never goes out.
   */
  refuseWindow({ id, session }: NewTarget, opener: string, targets: Targets): void {
    const page = this.#frames.get(opener);
    const hasAsked = settleable<void>();
    const isGone = settleable<void>();
    const refuse = async () => {
      this.#refused.set(id, {
        ...NOTHING_ALLOWED,
        allowsDocument(address) {
          page?.hasOpened(address);
          hasAsked.resolve();
          return false;
        },
      });
      session.onEnded(isGone.resolve);
      // Until then, the page that has opened it stands still.
      session.post('Runtime.runIfWaitingForDebugger');
      await Promise.race([hasAsked.promise, isGone.promise, sleep(WINDOW_ASKS_MS)]);
      targets.close(id);
      await isGone.promise;
      this.#refused.delete(id);
    };
    this.#opening = this.#opening.then(refuse);
  }

  /** A page that shows a document of the application, if there is one. */
  get own(): ChromiumPage | undefined {
    return [...this.#frames.values()].find((page) => this.#with.shared.isOwnFile(page.url));
  }

  /** A page that is on its way. `end` closes it without asking. */
  create<Native>(carrier: PageCarrier<Native>): { page: ChromiumPage; end(): void } {
    this.#lastId += 1;
    const { shared, defaultSession } = this.#with;
    const { bridge, session: wanted } = carrier.options;
    const session = wanted instanceof ChromiumSession ? wanted : defaultSession;
    const page = new ChromiumPage({
      ...shared,
      id: this.#lastId,
      options: carrier.options,
      session,
      appearance: carrier.appearance,
      bridgeScript: bridge && readFileSync(bridge.path, 'utf8'),
      end: () => carrier.close(),
    });
    let close: (() => void) | undefined;
    const opened = this.#open(page, carrier).then((closeTarget) => {
      close = closeTarget;
      if (page.isDestroyed) close();
    });
    opened.catch(() => carrier.ended());
    return { page, end: () => close?.() };
  }

  /** The browser runs: hears what it tells of all pages together. */
  listen({ process: { connection } }: RunningBrowser): void {
    const { browser } = connection;
    const refused = new Set<string>();
    browser.on('Browser.downloadWillBegin', ({ frameId, guid, url }) => {
      if (this.#frames.get(frameId)?.allowsDownload(url) !== false) return;
      refused.add(guid);
      browser.post('Browser.cancelDownload', { guid });
    });
    browser.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
      if (state === 'inProgress') return;
      const isRefused = refused.delete(guid);
      if (state !== 'completed' || !filePath) return;
      // A small file may be there before it could be refused.
      if (isRefused) rm(filePath, { force: true }).catch(() => {});
      else this.#saved.emit(filePath);
    });
  }

  /** To be called when the page can be reached by what carries it. */
  announce(page: ChromiumPage): void {
    this.#created.emit(page);
  }

  async #open<Native>(page: ChromiumPage, carrier: PageCarrier<Native>): Promise<() => void> {
    const browser = await this.#with.browser();
    // Most pages are told at once where to go: then they open right there, if their document has to be
    // asked for. Any other one may be there before the page can be followed.
    const first = await Promise.race([page.firstAddress, sleep(FIRST_ADDRESS_TIMEOUT_MS)]);
    const address = first && isFileAddress(first) ? first : BLANK_PAGE;
    const attached = settleable<void>();
    const take = (target: NewTarget) => {
      this.#watch(page, carrier, browser, target);
      page.attach(target, browser.targets, address).then(attached.resolve, attached.reject);
    };
    const opening = this.#opening.then(() =>
      carrier.open({ browser, address, session: page.session, take }, page),
    );
    this.#opening = opening.catch(() => {});
    const { target, native } = await opening;
    await attached.promise;
    target.session.post('Runtime.runIfWaitingForDebugger');
    carrier.opened(native);
    return () => browser.targets.close(target.id);
  }

  #watch(
    page: ChromiumPage,
    carrier: Pick<PageCarrier<unknown>, 'options' | 'ended' | 'mayClose'>,
    browser: RunningBrowser,
    { id, session }: NewTarget,
  ): void {
    this.#frames.set(id, page);
    if (carrier.options.bridge) browser.traffic.lookAtPictures(session);
    browser.targets.watch(id, {
      crashed: (reason, exitCode) => page.gone(reason, exitCode),
      destroyed: () => carrier.ended(),
    });
    // Also when the whole browser ends.
    session.onEnded(() => carrier.ended());
    page.onDestroyed(() => {
      for (const [frame, owner] of this.#frames) if (owner === page) this.#frames.delete(frame);
    });
    page.onSession((part) => {
      part.on('Page.frameAttached', ({ frameId }) => this.#frames.set(frameId, page));
      part.on('Page.frameDetached', ({ frameId, reason }) => {
        if (reason === 'remove') this.#frames.delete(frameId);
      });
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      const answer = (accept: boolean) => session.post('Page.handleJavaScriptDialog', { accept });
      if (type === 'beforeunload') {
        const isLeft = page.isLeaving && !page.isDestroyed && !this.#with.isHeadless;
        if (isLeft && carrier.options.mayAskToStay?.()) return;
        answer(page.isLeaving || carrier.mayClose());
      } else if (this.#with.isHeadless) answer(type === 'alert');
    });
  }
}
