import process from 'node:process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Rectangle, Size } from '../../contract/geometry.ts';
import type { ShellImage } from '../../contract/images.ts';
import type { ViewOptions, WindowOptions } from '../../contract/windows.ts';
import { Emitter } from '../../support/emitter.ts';
import type { NativeWindow, WindowReport, WindowState } from '../../support/native-window.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import type { NewTarget } from '../browser/targets.ts';
import type { ChromiumPage } from '../page/page.ts';
import type { ChromiumSession } from '../sessions.ts';
import { setTaskbarOverlay } from '../system/taskbar-overlay.ts';
import type { NativeView, OpenOptions, WindowSystem } from './window-system.ts';

const windowOf = async (protocol: ProtocolSession, { id }: NewTarget): Promise<number> =>
  (await protocol.send('Browser.getWindowForTarget', { targetId: id })).windowId;

/**
 * Windows on a desktop that only the browser can reach: they keep the system's frame, and what is
 * hidden is minimised.
 */
export class VisibleWindows implements WindowSystem {
  readonly drawsFrames = true;
  readonly canHide = false;
  readonly canEmbed = false;

  async open(
    { browser, address, session, take }: OpenOptions,
    page: ChromiumPage,
    _options: object,
    bounds: Rectangle,
  ): Promise<{ target: NewTarget; native: ProtocolWindow }> {
    const protocol = browser.process.connection.browser;
    const opened = browser.targets.expect(address, take);
    await browser.process.openApplicationWindow(address, session);
    const target = await opened;
    const windowId = await windowOf(protocol, target);
    const native = new ProtocolWindow(protocol, windowId, target.session, page, bounds, true);
    return { target, native };
  }

  /** A window with the system's frame, which the user moves about; it shows while the view does. */
  async openView(
    opening: OpenOptions,
    page: ChromiumPage,
    { position = { x: 80, y: 80 } }: ViewOptions,
  ): Promise<{ target: NewTarget; native: NativeView }> {
    const bounds = { ...position, width: 900, height: 700 };
    const { target, native } = await this.open(opening, page, {}, bounds);
    let isShown = false;
    return {
      target,
      native: {
        get hasKeyboard() {
          return native.hasFocus;
        },
        setBackgroundColor: (color) => native.setBackgroundColor(color),
        place(parent) {
          if (parent && !isShown) {
            const isTypedInto = parent instanceof ProtocolWindow && parent.hasFocus;
            native.show();
            // The system gives the keyboard to a window that appears. The user may not have asked for it.
            if (isTypedInto) parent.raise();
          } else if (!parent && isShown) native.hide();
          isShown = parent !== undefined;
        },
        raise() {},
      },
    };
  }
}

/** Windows of a browser without a display: everything happens, and nobody sees it. */
export class HeadlessWindows implements WindowSystem {
  readonly drawsFrames = false;
  readonly canHide = true;
  readonly canEmbed = true;
  /** The browser's names for the sessions, by partition. */
  readonly #contexts = new WeakMap<ProtocolSession, Map<string, Promise<string>>>();

  async open(
    opening: OpenOptions,
    page: ChromiumPage,
    _options: WindowOptions,
    bounds: Rectangle,
  ): Promise<{ target: NewTarget; native: NativeWindow }> {
    const { target, protocol, windowId } = await this.#open(opening);
    const native = new ProtocolWindow(protocol, windowId, target.session, page, bounds, false);
    return { target, native };
  }

  /** A view is a window like any other here: nobody sees where it is. */
  async openView(opening: OpenOptions): Promise<{ target: NewTarget; native: NativeView }> {
    const { target, protocol, windowId } = await this.#open(opening);
    const place: NativeView['place'] = (_parent, { width, height }) =>
      protocol.post('Browser.setContentsSize', { windowId, width, height });
    return { target, native: { place, hasKeyboard: false, raise() {}, setBackgroundColor() {} } };
  }

  async #open({ browser, address, session, take }: OpenOptions) {
    const protocol = browser.process.connection.browser;
    const browserContextId = await this.#context(protocol, session);
    const opened = browser.targets.expect(address, (target) =>
      take({ ...target, contextId: browserContextId }),
    );
    const options = { url: address, newWindow: true, browserContextId };
    await protocol.send('Target.createTarget', options);
    const target = await opened;
    return { target, protocol, windowId: await windowOf(protocol, target) };
  }

  /** Nothing for the default session. All others forget at the end what they have stored. */
  #context(protocol: ProtocolSession, session: ChromiumSession): Promise<string> | undefined {
    if (session.partition === '') return undefined;
    const contexts = this.#contexts.get(protocol) ?? new Map<string, Promise<string>>();
    this.#contexts.set(protocol, contexts);
    const known = contexts.get(session.partition);
    if (known) return known;
    const created = protocol
      .send('Target.createBrowserContext')
      .then(({ browserContextId }) => browserContextId);
    contexts.set(session.partition, created);
    return created;
  }
}

const ENTER_TRIES = 10;
const ENTER_PAUSE = 50;

const STATES: Record<string, WindowState> = {
  minimized: 'minimized',
  maximized: 'maximized',
  fullscreen: 'fullscreen',
};

class ProtocolWindow implements NativeWindow {
  readonly #browser: ProtocolSession;
  readonly #windowId: number;
  readonly #session: ProtocolSession;
  readonly #page: ChromiumPage;
  readonly #isSeen: boolean;
  readonly #reports = new Emitter<Partial<WindowReport>>();
  readonly onReport = this.#reports.event;
  #minimum: Size = { width: 1, height: 1 };
  #visible = false;
  #wasShown = false;
  hasFocus = false;
  #state: WindowState = 'normal';
  /** How often the window was told to look otherwise. */
  #changes = 0;
  #overlay: Promise<void> = Promise.resolve();

  constructor(
    browser: ProtocolSession,
    windowId: number,
    session: ProtocolSession,
    page: ChromiumPage,
    bounds: Rectangle,
    /** Whether the user sees the window, and may move it. */
    isSeen: boolean,
  ) {
    this.#browser = browser;
    this.#windowId = windowId;
    this.#session = session;
    this.#page = page;
    this.#isSeen = isSeen;
    page.onWindowMessage(([kind, focused]) => {
      // Its page is to have the keyboard, which may be with the window of a view. A press of the user
      // has brought it here already.
      if (kind === 'touch' && isSeen && this.#visible && !this.hasFocus) this.raise();
      if (kind !== 'focus' && kind !== 'resize' && kind !== 'appear') return;
      const hasFocus = kind === 'focus' && focused === true;
      if (kind === 'focus') {
        this.hasFocus = hasFocus;
        this.#reports.emit({ focused: this.#visible && hasFocus });
      }
      if (isSeen) this.#read(hasFocus || kind === 'appear');
    });
    this.setBounds(bounds);
    if (isSeen) this.#set({ windowState: 'minimized' });
  }

  /** Leaves a window as it is that the user sees already. */
  show(): void {
    const isAway = !this.#visible || this.#state === 'minimized';
    if (this.#isSeen && isAway) {
      const isLarge = this.#state === 'maximized' || this.#state === 'fullscreen';
      this.#enter(isLarge ? this.#state : 'normal', true);
    }
    this.#wasShown = true;
    this.#appear();
  }

  hide(): void {
    this.#visible = false;
    this.#changes += 1;
    if (this.#isSeen) this.#set({ windowState: 'minimized' });
    this.#reports.emit({ visible: false, focused: false });
  }

  setBounds({ x, y, ...size }: Rectangle): void {
    const width = Math.max(size.width, this.#minimum.width);
    const height = Math.max(size.height, this.#minimum.height);
    const bounds = { x, y, width, height };
    if (this.#isSeen) {
      this.#set({ left: x, top: y, width, height }, { bounds });
      return;
    }
    this.#set({ left: x, top: y }, { bounds });
    // Without a display the window has a tab strip and more; the page gets the whole size.
    this.#browser.post('Browser.setContentsSize', { windowId: this.#windowId, width, height });
  }

  setState(state: WindowState): void {
    const isCovered = this.#state === 'minimized' || this.#state === 'fullscreen';
    this.#state = state;
    // One that is hidden takes its state when it is shown.
    if (this.#isSeen && !this.#visible) {
      this.#reports.emit({ state });
      return;
    }
    this.#enter(state, isCovered);
  }

  /** The browser goes from minimised and full screen to no state but the normal one. */
  async #enter(state: WindowState, throughNormal: boolean): Promise<void> {
    this.#changes += 1;
    const change = this.#changes;
    let isCovered = throughNormal;
    let isDone = false;
    // Some systems take a moment to bring a window back, and some put it away only after they were told
    // to bring it back. Whatever is wanted later counts.
    for (let triesLeft = ENTER_TRIES; triesLeft > 0 && change === this.#changes; triesLeft -= 1) {
      if (isCovered && state !== 'normal') await this.#set({ windowState: 'normal' });
      if (isCovered || !isDone) isDone = await this.#set({ windowState: state }, { state });
      if (isDone && !throughNormal) return;
      await sleep(ENTER_PAUSE);
      isCovered = state !== 'minimized' && (await this.#bounds())?.windowState === 'minimized';
    }
  }

  setMinimumSize(size: Size): void {
    this.#minimum = size;
  }

  setBackgroundColor(color: string): void {
    this.#page.setBackgroundColor(color);
  }

  setOverlayIcon(image: ShellImage | null, description: string): void {
    if (process.platform !== 'win32' || !this.#isSeen) return;
    const show = async () => {
      const { processInfo } = await this.#browser.send('SystemInfo.getProcessInfo');
      const browser = processInfo.find(({ type }) => type === 'browser');
      const window = { process: browser?.id ?? 0, title: this.#page.title };
      await setTaskbarOverlay(window, image, description);
    };
    // One after the other, or an earlier picture might come last.
    this.#overlay = this.#overlay.then(show).catch(() => {});
  }

  setAlwaysOnTop(): void {}
  setVisibleOnAllWorkspaces(): void {}

  focus(): void {
    if (!this.#visible) return;
    this.raise();
    this.#reports.emit({ focused: true });
  }

  raise(): void {
    this.#session.post('Page.bringToFront');
  }

  #appear(): void {
    if (this.#visible) return;
    this.#visible = true;
    this.#reports.emit({ visible: true });
  }

  /** Answers whether the browser did it. */
  async #set(
    change: Protocol.Browser.Bounds,
    report: Partial<WindowReport> = {},
  ): Promise<boolean> {
    const windowId = this.#windowId;
    try {
      await this.#browser.send('Browser.setWindowBounds', { windowId, bounds: change });
    } catch {
      return false;
    }
    this.#reports.emit(report);
    return true;
  }

  /** As the browser knows them; nothing for a window that has gone. */
  async #bounds(): Promise<Protocol.Browser.Bounds | undefined> {
    const windowId = this.#windowId;
    const answer = await this.#browser
      .send('Browser.getWindowBounds', { windowId })
      .catch(() => undefined);
    return answer?.bounds;
  }

  /** The user may have moved the window, or brought back one that is hidden: here that is minimised. */
  async #read(mayAppear: boolean): Promise<void> {
    const bounds = await this.#bounds();
    if (mayAppear && this.#wasShown && bounds?.windowState !== 'minimized') this.#appear();
    if (!bounds || !this.#visible) return;
    const { left = 0, top = 0, width = 0, height = 0, windowState = '' } = bounds;
    const state = STATES[windowState] ?? 'normal';
    this.#state = state;
    this.#reports.emit({ state, bounds: { x: left, y: top, width, height } });
  }
}
