import type { Protocol } from 'devtools-protocol';
import type { Rectangle } from '../../contract/geometry.ts';
import { Emitter } from '../../support/emitter.ts';
import type { NativeWindow, WindowReport, WindowState } from '../../support/native-window.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import type { ChromiumPage } from '../page.ts';
import type { WindowSystem } from './window-system.ts';

/** Windows of a browser without a display: everything happens, and nobody sees it. */
export class HeadlessWindows implements WindowSystem {
  #count = 0;

  readonly open: WindowSystem['open'] = async ({ process, targets }, _options, bounds, page) => {
    this.#count += 1;
    const url = `about:blank#${this.#count}`;
    const opened = targets.expect(url);
    const { browser } = process.connection;
    const created = browser.send('Target.createTarget', { url, newWindow: true });
    const [target] = await Promise.all([opened, created]);
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: target.id });
    return { target, native: new HeadlessWindow(browser, target.session, windowId, bounds, page) };
  };
}

class HeadlessWindow implements NativeWindow {
  readonly #browser: ProtocolSession;
  readonly #page: ProtocolSession;
  readonly #windowId: number;
  readonly #reports = new Emitter<Partial<WindowReport>>();
  readonly onReport = this.#reports.event;
  #minimum = { width: 1, height: 1 };
  #visible = false;

  constructor(
    browser: ProtocolSession,
    session: ProtocolSession,
    windowId: number,
    bounds: Rectangle,
    page: ChromiumPage,
  ) {
    this.#browser = browser;
    this.#page = session;
    this.#windowId = windowId;
    page.onWindowMessage(([kind, focused]) => {
      if (kind === 'focus') this.#reports.emit({ focused: this.#visible && focused === true });
    });
    this.setBounds(bounds);
  }

  setVisible(visible: boolean): void {
    this.#visible = visible;
    this.#reports.emit(visible ? { visible } : { visible, focused: false });
  }

  setBounds({ x, y, ...size }: Rectangle): void {
    const width = Math.max(size.width, this.#minimum.width);
    const height = Math.max(size.height, this.#minimum.height);
    this.#set({ left: x, top: y }, { x, y, width, height });
    // The window has a tab strip and an address bar here; the page gets the whole size.
    this.#browser.post('Browser.setContentsSize', { windowId: this.#windowId, width, height });
  }

  setState(state: WindowState): void {
    this.#set({ windowState: state }, undefined, state);
  }

  setMinimumSize(size: { width: number; height: number }): void {
    this.#minimum = size;
  }

  setTitle(): void {}
  setAlwaysOnTop(): void {}
  setVisibleOnAllWorkspaces(): void {}

  focus(): void {
    if (!this.#visible) return;
    this.#page.post('Page.bringToFront');
    this.#reports.emit({ focused: true });
  }

  raise(): void {
    this.#page.post('Page.bringToFront');
  }

  async #set(change: Protocol.Browser.Bounds, bounds?: Rectangle, state?: WindowState) {
    const { windowId } = { windowId: this.#windowId };
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds: change }).then(
      () => this.#reports.emit({ ...(bounds && { bounds }), ...(state && { state }) }),
      () => {},
    );
  }
}
