/*
 * Opens windows and views over the DevTools protocol in a browser that has no display. Both kinds
 * go through the same steps: find the session's browser context, create a target in it, wait for
 * that target, then ask for its window id. A window gets an object that turns calls into protocol
 * commands and emits reports; a view gets only a function that resizes its contents. Whether a
 * window is visible is a flag in that object, and the browser is not told of it.
 */
import type { Protocol } from 'devtools-protocol';
import type { Rectangle } from '../../contract/geometry.ts';
import type { WindowOptions } from '../../contract/windows.ts';
import { Emitter } from '../../support/emitter.ts';
import type { NativeWindow, WindowReport, WindowState } from '../../support/native-window.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import type { NewTarget } from '../browser/targets.ts';
import type { ChromiumPage } from '../page/page.ts';
import type { ChromiumSession } from '../sessions.ts';
import type { NativeView, OpenOptions, WindowSystem } from './window-system.ts';

/** Windows of a browser without a display: everything happens, and nobody sees it. */
export class HeadlessWindows implements WindowSystem {
  /** The browser's names for the sessions, by partition. */
  readonly #contexts = new WeakMap<ProtocolSession, Map<string, Promise<string>>>();

  async open(
    opening: OpenOptions,
    page: ChromiumPage,
    _options: WindowOptions,
    bounds: Rectangle,
  ): Promise<{ target: NewTarget; native: NativeWindow }> {
    const { target, protocol, windowId } = await this.#open(opening);
    return { target, native: new HeadlessWindow(protocol, target.session, windowId, bounds, page) };
  }

  /** A view is a window like any other here: nobody sees where it is. */
  async openView(opening: OpenOptions): Promise<{ target: NewTarget; native: NativeView }> {
    const { target, protocol, windowId } = await this.#open(opening);
    // The parent is ignored, so a view placed nowhere is still only resized.
    const place: NativeView['place'] = (_parent, { width, height }) =>
      protocol.post('Browser.setContentsSize', { windowId, width, height });
    return { target, native: { place } };
  }

  async #open({ browser, address, session, take }: OpenOptions) {
    const protocol = browser.process.connection.browser;
    const browserContextId = await this.#context(protocol, session);
    // Expected before the command is sent, because the target can turn up before the command is
    // answered.
    const opened = browser.targets.expect(address, take);
    await protocol.send('Target.createTarget', {
      url: address,
      newWindow: true,
      browserContextId,
    });
    const target = await opened;
    const { windowId } = await protocol.send('Browser.getWindowForTarget', { targetId: target.id });
    return { target, protocol, windowId };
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
    // Keeps the promise rather than the id, with no await since the lookup, so two openings of one
    // partition at the same time share a single context.
    contexts.set(session.partition, created);
    return created;
  }
}

class HeadlessWindow implements NativeWindow {
  readonly #browser: ProtocolSession;
  readonly #page: ProtocolSession;
  readonly #pageOfWindow: ChromiumPage;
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
    this.#pageOfWindow = page;
    this.#windowId = windowId;
    // A page can report focus while its window counts as hidden; that is passed on as unfocused.
    page.onWindowMessage(([kind, focused]) => {
      if (kind === 'focus') this.#reports.emit({ focused: this.#visible && focused === true });
    });
    // Comes last because it needs the browser session and window id set above. The minimum is
    // still 1 by 1 here.
    this.setBounds(bounds);
  }

  setVisible(visible: boolean): void {
    this.#visible = visible;
    // Hiding also takes the focus away, while showing does not claim it.
    this.#reports.emit(visible ? { visible } : { visible, focused: false });
  }

  setBounds({ x, y, ...size }: Rectangle): void {
    // With a minimum of 400 by 300, a request for 200 by 500 becomes 400 by 500, and the report
    // carries that raised size.
    const width = Math.max(size.width, this.#minimum.width);
    const height = Math.max(size.height, this.#minimum.height);
    this.#set({ left: x, top: y }, { x, y, width, height });
    // The window has a tab strip and an address bar here; the page gets the whole size.
    this.#browser.post('Browser.setContentsSize', { windowId: this.#windowId, width, height });
  }

  setState(state: WindowState): void {
    // Sent alone, since the protocol does not let such states be combined with a position or size.
    this.#set({ windowState: state }, undefined, state);
  }

  setMinimumSize(size: { width: number; height: number }): void {
    // Takes effect at the next setBounds; the present size stays.
    this.#minimum = size;
  }

  setTitle(): void {}
  setAlwaysOnTop(): void {}

  setBackgroundColor(color: string): void {
    this.#pageOfWindow.setBackgroundColor(color);
  }

  setVisibleOnAllWorkspaces(): void {}

  focus(): void {
    if (!this.#visible) return;
    this.#page.post('Page.bringToFront');
    this.#reports.emit({ focused: true });
  }

  raise(): void {
    // Unlike focus, this also works on a hidden window and reports nothing.
    this.#page.post('Page.bringToFront');
  }

  /**
   * Reports a change only once the browser has accepted it. A refused command is dropped silently,
   * as callers do not wait for the result.
   */
  async #set(change: Protocol.Browser.Bounds, bounds?: Rectangle, state?: WindowState) {
    const { windowId } = { windowId: this.#windowId };
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds: change }).then(
      () => this.#reports.emit({ ...(bounds && { bounds }), ...(state && { state }) }),
      () => {},
    );
  }
}
