import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Displays, Rectangle } from '../contract/geometry.ts';
import { Unavailable } from '../contract/index.ts';
import type { Page } from '../contract/pages.ts';
import type { BrowserSession } from '../contract/sessions.ts';
import type {
  EmbeddedView,
  EmbeddedViews,
  ShellWindow,
  WindowOptions,
  Windows,
} from '../contract/windows.ts';
import { centred } from '../support/displays.ts';
import { Emitter } from '../support/emitter.ts';
import { settleable } from '../support/settleable.ts';
import { WindowModel } from '../support/window-model.ts';
import type { NewTarget } from './browser/targets.ts';
import { holdByPage } from './desktop/grip.ts';
import type { RunningBrowser, WindowSystem } from './desktop/window-system.ts';
import { BLANK_PAGE, isFileAddress } from './page/files.ts';
import { ChromiumPage, type PageCollaborators } from './page/page.ts';
import type { AgentOptions } from './page/scripts/agent.ts';

export interface WindowsOptions {
  /** The running browser; starts one when there is none. */
  browser(): Promise<RunningBrowser>;
  /** Asked once the browser runs. */
  system(): WindowSystem;
  displays: Displays;
  defaultSession: BrowserSession;
  pages: Omit<
    PageCollaborators,
    'id' | 'options' | 'session' | 'bridgeScript' | 'appearance' | 'end'
  >;
}

/** How long a new window waits to be told what to load. */
const PATIENCE = 100;

/** What is left to the page of a frame that the system does not draw. */
function frameOf({ frame = 'system', resizable = true }: WindowOptions): AgentOptions['frame'] {
  if (frame === 'system') return 'none';
  return resizable && process.platform !== 'darwin' ? 'handle and edges' : 'handle';
}

interface Entry {
  window: WindowModel;
  page: ChromiumPage;
}

const NO_VIEWS: EmbeddedViews = { all: [], add() {}, remove() {} };

export class ChromiumWindows implements Windows {
  readonly #with: WindowsOptions;
  readonly #entries = new Set<Entry>();
  readonly #frames = new Map<string, ChromiumPage>();
  /** Windows open one after the other, which is how the system's are told apart. */
  #opening: Promise<unknown> = Promise.resolve();
  readonly #pageCreated = new Emitter<Page>();
  readonly #allClosed = new Emitter();
  readonly onPageCreated = this.#pageCreated.event;
  readonly onAllClosed = this.#allClosed.event;
  #lastId = 0;

  constructor(options: WindowsOptions) {
    this.#with = options;
  }

  get all(): readonly ShellWindow[] {
    return [...this.#entries].map(({ window }) => window);
  }

  ofPage(page: Page): ShellWindow | undefined {
    return [...this.#entries].find((entry) => entry.page === page)?.window;
  }

  create(options: WindowOptions): ShellWindow {
    this.#lastId += 1;
    const id = this.#lastId;
    const { displays, defaultSession, pages } = this.#with;
    const { bridge, session = defaultSession } = options.page;
    const bounds: Rectangle = options.position
      ? { ...options.position, ...options.size }
      : centred(options.size, displays.primary);
    const targetId: { value?: string; browser?: RunningBrowser } = {};
    const end = () => {
      if (targetId.value) targetId.browser?.targets.close(targetId.value);
    };
    const page = new ChromiumPage({
      ...pages,
      id,
      options: options.page,
      session,
      appearance: { title: options.title, frame: frameOf(options) },
      bridgeScript: bridge && readFileSync(bridge.path, 'utf8'),
      end: () => window.destroy(),
    });
    const window = new WindowModel({
      id,
      page,
      views: NO_VIEWS,
      options,
      bounds,
      end,
      setBackgroundColor: () => {},
    });
    const entry = { window, page };
    this.#entries.add(entry);
    window.onClosed(() => {
      this.#entries.delete(entry);
      page.destroyed();
      if (this.#entries.size === 0) this.#allClosed.emit();
    });
    const stop = page.onFirstPaint(() => {
      stop();
      window.readyToShow();
    });
    page.fit(window.bounds);
    window.onResize(() => page.fit(window.bounds));
    holdByPage(window, page.onWindowMessage);
    this.#pageCreated.emit(page);

    this.#open(entry, options, bounds)
      .then((opened) => {
        if (!opened) return;
        Object.assign(targetId, opened);
        if (window.isDestroyed) end();
      })
      .catch(() => window.closed());
    return window;
  }

  createView(): EmbeddedView {
    throw new Unavailable('an embedded view');
  }

  /** The page that a frame belongs to. */
  pageOfFrame(frameId: string): ChromiumPage | undefined {
    return this.#frames.get(frameId);
  }

  async #open(entry: Entry, options: WindowOptions, bounds: Rectangle) {
    const { window, page } = entry;
    const browser = await this.#with.browser();
    // Most pages are told at once where to go: then the window opens right there.
    const first = await Promise.race([page.firstAddress, sleep(PATIENCE)]);
    const address = first && isFileAddress(first) ? first : BLANK_PAGE;
    const attached = settleable<void>();
    const take = (target: NewTarget) => {
      this.#watch(entry, browser, target);
      page.attach(target, browser.targets, address).then(attached.resolve, attached.reject);
    };
    const opening = this.#opening.then(() =>
      this.#with.system().open({ browser, address, options, bounds, page, take }),
    );
    this.#opening = opening.catch(() => {});
    const { target, native } = await opening;
    await attached.promise;
    target.session.post('Runtime.runIfWaitingForDebugger');
    window.attach(native);
    return { value: target.id, browser };
  }

  #watch({ window, page }: Entry, browser: RunningBrowser, { id, session }: NewTarget): void {
    this.#frames.set(id, page);
    browser.targets.watch(id, {
      described: (info) => page.describe(info),
      crashed: (reason, exitCode) => page.gone(reason, exitCode),
      destroyed: () => window.closed(),
    });
    browser.process.connection.browser.onEnded(() => window.closed());
    page.onDestroyed(() => {
      for (const [frame, owner] of this.#frames) if (owner === page) this.#frames.delete(frame);
    });
    session.on('Page.frameAttached', ({ frameId }) => this.#frames.set(frameId, page));
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.#frames.delete(frameId);
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = page.isLeaving || window.askToClose();
      session.post('Page.handleJavaScriptDialog', { accept });
    });
  }
}
