import type { XEvent } from 'x11';
import type { Rectangle, Size } from '../../../contract/geometry.ts';
import type { WindowOptions } from '../../../contract/windows.ts';
import { Emitter } from '../../../support/emitter.ts';
import type { NativeWindow, WindowReport, WindowState } from '../../../support/native-window.ts';
import type { ChromiumPage } from '../../page/page.ts';
import { opaqueParts } from './opaque-parts.ts';
import { type AtomName, FOCUS_FROM, type XServer } from './server.ts';

export interface X11WindowOptions {
  server: XServer;
  id: number;
  page: ChromiumPage;
  options: WindowOptions;
  /** The window that this one belongs to. */
  parent: number | undefined;
  bounds: Rectangle;
  applicationName: string;
  /** Pixels of the screen for one of the application's. */
  scale: number;
  onGone(): void;
}

const STATE_ATOMS: Partial<Record<WindowState, AtomName[]>> = {
  maximized: ['_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT'],
  fullscreen: ['_NET_WM_STATE_FULLSCREEN'],
};
const ICONIC = 3;
const EVERY_DESKTOP = 0xffffffff;
/** Requests that come from the user's own tools, which nobody second-guesses. */
const FROM_USER = 2;
/** Sizes and places are those of the content, whatever frame stands around it. */
const STATIC_GRAVITY = 10;

/**
 * The functions and decorations of the frame, in the words of a toolkit that all window managers
 * still know.
 */
function frameHints(options: WindowOptions): number[] {
  const { frame = 'system', resizable, minimizable, maximizable } = options;
  const [functions, decorations] = [1, 2];
  if (frame !== 'system') return [decorations, 0, 0, 0, 0];
  const [resize, move, minimize, maximize, close] = [2, 4, 8, 16, 32];
  const offered =
    move |
    close |
    (resizable === false ? 0 : resize) |
    (minimizable === false ? 0 : minimize) |
    (maximizable === false ? 0 : maximize);
  const [border, handles, title, menu, minimizer, maximizer] = [2, 4, 8, 16, 32, 64];
  const drawn =
    border |
    title |
    menu |
    (resizable === false ? 0 : handles) |
    (minimizable === false ? 0 : minimizer) |
    (maximizable === false ? 0 : maximizer);
  return [functions | decorations, offered, drawn, 0, 0];
}

export class X11Window implements NativeWindow {
  readonly #with: X11WindowOptions;
  readonly #reports = new Emitter<Partial<WindowReport>>();
  readonly onReport = this.#reports.event;
  #bounds: Rectangle;
  /** The bounds of the normal state. */
  #normal: Rectangle;
  #minimum: Size | undefined;
  #isShown = false;
  #isMinimized = false;
  #states = new Set<AtomName>();
  #alwaysOnTop: boolean;
  #everywhere = false;
  #frame = 0;
  #lastReading = 0;
  /** The view in it that has the keyboard, also while another program has it. */
  typedInto: number | undefined;

  constructor(options: X11WindowOptions) {
    this.#with = options;
    this.#bounds = options.bounds;
    this.#normal = options.bounds;
    this.#minimum = options.options.minimumSize;
    this.#alwaysOnTop = options.options.alwaysOnTop ?? false;
    options.server.listen(options.id, (event) => this.#hear(event));
    if (options.options.transparent) {
      options.page.onFirstPaint(() => this.#cutOut());
      options.page.onWindowMessage(([kind]) => {
        if (kind === 'resize') this.#cutOut();
      });
    }
    this.#resize();
  }

  hide(): void {
    if (!this.#isShown) return;
    const { server, id } = this.#with;
    this.#isShown = false;
    server.client.UnmapWindow(id);
    // Window managers wait for this before they let go of a window.
    this.#tellWithdrawn();
    this.#reports.emit({ visible: false, focused: false });
  }

  show(bounds: Rectangle): void {
    if (this.#isShown) return;
    const { server, id, options } = this.#with;
    this.#isShown = true;
    this.#normal = bounds;
    this.#describe();
    const { x, y, width, height } = this.#pixels(this.#normal);
    server.client.UnmapWindow(id);
    server.client.ReparentWindow(id, server.root, x, y);
    // Some window managers know a window only from here on.
    server.client.ConfigureWindow(id, { width, height });
    server.client.MapWindow(id);
    this.#reports.emit({ visible: true });
    // The page may have other content now than when it first painted.
    if (options.transparent) this.#cutOut();
  }

  setBounds(bounds: Rectangle): void {
    this.#bounds = bounds;
    this.#normal = bounds;
    this.#resize();
    if (!this.#isShown) this.#reports.emit({ bounds });
  }

  setState(state: WindowState): void {
    const { server, id } = this.#with;
    if (!server.hasManager) {
      this.#stretch(state);
      return;
    }
    const wasMinimized = this.#isMinimized;
    this.#isMinimized = state === 'minimized';
    if (state === 'minimized') {
      server.ask(id, 'WM_CHANGE_STATE', [ICONIC]);
      return;
    }
    for (const [other, atoms] of Object.entries(STATE_ATOMS)) {
      // Below full screen, a maximised window stays so.
      if (other !== state && state !== 'fullscreen') this.#setStates(atoms, false);
    }
    this.#setStates(STATE_ATOMS[state] ?? [], true);
    if (!this.#isShown) this.#reports.emit({ state });
    else if (wasMinimized) {
      server.client.MapWindow(id);
      // Mapping alone is lost while the window manager has yet to minimise the window.
      this.focus();
    }
  }

  setMinimumSize(size: Size): void {
    this.#minimum = size;
    this.#setSizeHints();
  }

  setBackgroundColor(color: string): void {
    const { server, id, page } = this.#with;
    server.client.ChangeWindowAttributes(id, {
      backgroundPixel: Number.parseInt(color.slice(1, 7), 16),
    });
    page.setBackgroundColor(color);
  }

  setAlwaysOnTop(alwaysOnTop: boolean): void {
    this.#alwaysOnTop = alwaysOnTop;
    this.#setStates(['_NET_WM_STATE_ABOVE'], alwaysOnTop);
  }

  setVisibleOnAllWorkspaces(visible: boolean): void {
    this.#everywhere = visible;
    const { server, id } = this.#with;
    if (this.#isShown) {
      server.ask(id, '_NET_WM_DESKTOP', [visible ? EVERY_DESKTOP : 0, FROM_USER]);
    }
  }

  /** Only the taskbar of Windows has a place for it. */
  setOverlayIcon(): void {}

  focus(): void {
    const { server, id } = this.#with;
    if (!this.#isShown) return;
    if (server.hasManager) server.ask(id, '_NET_ACTIVE_WINDOW', [FROM_USER]);
    else server.client.SetInputFocus(id, 2);
  }

  raise(): void {
    const { server, id } = this.#with;
    if (this.#isShown) server.client.ConfigureWindow(id, { stackMode: 0 });
  }

  setActive(active: boolean): void {
    if (this.#isShown) this.#reports.emit({ focused: active });
  }

  /** The user works with the window's own page: views in it have the keyboard no longer. */
  takeKeys(): void {
    const { server, id } = this.#with;
    this.typedInto = undefined;
    if (this.#isShown) server.client.SetInputFocus(id, 2);
  }

  get page(): ChromiumPage {
    return this.#with.page;
  }

  get id(): number {
    return this.#with.id;
  }

  /** The place of the content on the screen. */
  get bounds(): Rectangle {
    return this.#bounds;
  }

  /** Sets the properties that the window manager reads when the window appears. */
  #describe(): void {
    const { server, id, options, parent, applicationName } = this.#with;
    const name = applicationName.replaceAll('\0', '');
    server.setText(id, 'WM_CLASS', 'STRING', `${name}\0${name}\0`);
    server.setWords(id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', frameHints(options));
    if (parent !== undefined) {
      server.setWords(id, 'WM_TRANSIENT_FOR', 'WINDOW', [parent]);
      const type = server.atom('_NET_WM_WINDOW_TYPE_DIALOG');
      server.setWords(id, '_NET_WM_WINDOW_TYPE', 'ATOM', [type]);
    }
    this.#setSizeHints();
    if (options.skipTaskbar) {
      this.#states.add('_NET_WM_STATE_SKIP_TASKBAR').add('_NET_WM_STATE_SKIP_PAGER');
    }
    if (this.#alwaysOnTop) this.#states.add('_NET_WM_STATE_ABOVE');
    this.#writeStates();
    if (this.#everywhere) server.setWords(id, '_NET_WM_DESKTOP', 'CARDINAL', [EVERY_DESKTOP]);
  }

  #setSizeHints(): void {
    const { server, id, options } = this.#with;
    const { x, y, width, height } = this.#pixels(this.#normal);
    const isFixed = options.resizable === false;
    const minimum = isFixed
      ? { width, height }
      : this.#pixels({ x: 0, y: 0, width: 1, height: 1, ...this.#minimum });
    // Flags: place and size are wanted, smallest and greatest size, gravity.
    const flags = 0x3 | 0x10 | (isFixed ? 0x20 : 0) | 0x200;
    const greatest = isFixed ? [width, height] : [0, 0];
    const words = [flags, x, y, width, height, minimum.width, minimum.height, ...greatest];
    server.setWords(id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
      ...words,
      ...Array(8).fill(0),
      STATIC_GRAVITY,
    ]);
  }

  #setStates(atoms: readonly AtomName[], on: boolean): void {
    const { server, id } = this.#with;
    for (const atom of atoms) this.#states[on ? 'add' : 'delete'](atom);
    if (!this.#isShown) {
      this.#writeStates();
      return;
    }
    const [first = 0, second = 0] = atoms.map((atom) => server.atom(atom));
    server.ask(id, '_NET_WM_STATE', [on ? 1 : 0, first, second, FROM_USER]);
  }

  #writeStates(): void {
    const { server, id } = this.#with;
    const atoms = [...this.#states].map((atom) => server.atom(atom));
    server.setWords(id, '_NET_WM_STATE', 'ATOM', atoms);
  }

  #resize(): void {
    const { server, id, options } = this.#with;
    const { x, y, width, height } = this.#pixels(this.#bounds);
    if (!this.#isShown) {
      server.client.ConfigureWindow(id, { width, height });
      return;
    }
    if (!server.hasManager) {
      server.client.ConfigureWindow(id, { x, y, width, height });
      return;
    }
    // A window that the user cannot resize has to be allowed its new size first.
    if (options.resizable === false) this.#setSizeHints();
    const flags = STATIC_GRAVITY | 0xf00 | (FROM_USER << 12);
    server.ask(id, '_NET_MOVERESIZE_WINDOW', [flags, x, y, width, height]);
  }

  /** Without a window manager nobody else does it. */
  #stretch(state: WindowState): void {
    const { server, scale } = this.#with;
    const { width, height } = server.size;
    const whole = { x: 0, y: 0, width: width / scale, height: height / scale };
    this.#bounds = state === 'maximized' || state === 'fullscreen' ? whole : this.#normal;
    this.#resize();
    this.#reports.emit({ state });
  }

  /** The browser's windows cannot be seen through; but what is empty of one can be left out. */
  async #cutOut(): Promise<void> {
    const { server, id, page } = this.#with;
    const picture = await page.picture().catch(() => undefined);
    const parts = picture ? opaqueParts(picture) : [];
    // A page without content yet would leave nothing that could be seen.
    if (parts.length > 0) server.setShape(id, parts);
  }

  #tellWithdrawn(): void {
    const { server, id } = this.#with;
    const event = Buffer.alloc(32);
    event[0] = 18;
    event.writeUInt32LE(server.root, 4);
    event.writeUInt32LE(id, 8);
    server.client.SendEvent(server.root, 0, 0x180000, event);
  }

  /** Window managers know nothing of the views: one that had the keyboard gets it back. */
  async #passKeysOn(detail: number): Promise<void> {
    const { server } = this.#with;
    if (detail === FOCUS_FROM.child) this.typedInto = undefined;
    else if (detail !== FOCUS_FROM.parent && detail !== FOCUS_FROM.elsewhere) return;
    // Whoever comes back by a press says with it where they go on.
    if (this.typedInto === undefined || (await server.isPressing())) return;
    if (this.typedInto !== undefined) server.client.SetInputFocus(this.typedInto, 2);
  }

  #hear({ name, atom, parent, detail }: XEvent): void {
    const { server, id, onGone } = this.#with;
    if (name === 'DestroyNotify') {
      server.forget(id);
      server.forget(this.#frame);
      onGone();
    } else if (name === 'ReparentNotify') {
      // Window managers put a window into a frame, and it is the frame that they move.
      server.forget(this.#frame);
      this.#frame = parent === server.root ? 0 : parent;
      if (this.#frame && this.#isShown) {
        server.listen(this.#frame, (event) => {
          if (event.name === 'ConfigureNotify') this.#readBounds();
        });
      }
      this.#readBounds();
    } else if (name === 'ConfigureNotify') this.#readBounds();
    else if (name === 'FocusIn' || name === 'FocusOut') {
      if (!server.hasManager) this.setActive(name === 'FocusIn');
      if (name === 'FocusIn') this.#passKeysOn(detail);
    } else if (
      name === 'PropertyNotify' &&
      (atom === server.atom('WM_STATE') || atom === server.atom('_NET_WM_STATE'))
    ) {
      this.#readState();
    }
  }

  async #readBounds(): Promise<void> {
    const { server, id, scale } = this.#with;
    if (!this.#isShown) return;
    this.#lastReading += 1;
    const reading = this.#lastReading;
    const bounds = await server.bounds(id);
    // Bounds that changed again in the meantime are read again in a moment.
    if (!bounds || !this.#isShown || reading !== this.#lastReading) return;
    const own = (pixels: number) => Math.round(pixels / scale);
    this.#bounds = {
      x: own(bounds.x),
      y: own(bounds.y),
      width: own(bounds.width),
      height: own(bounds.height),
    };
    this.#reports.emit({ bounds: this.#bounds });
  }

  async #readState(): Promise<void> {
    if (!this.#isShown) return;
    const { server, id } = this.#with;
    const [[managed], atoms] = await Promise.all([
      server.words(id, 'WM_STATE'),
      server.words(id, '_NET_WM_STATE'),
    ]);
    if (!this.#isShown || managed === undefined) return;
    this.#isMinimized = managed === ICONIC;
    const has = (name: AtomName) => atoms.includes(server.atom(name));
    let state: WindowState = 'normal';
    if (this.#isMinimized) state = 'minimized';
    else if (has('_NET_WM_STATE_FULLSCREEN')) state = 'fullscreen';
    else if (has('_NET_WM_STATE_MAXIMIZED_VERT')) state = 'maximized';
    // A hidden window comes back in the state that the user gave it.
    for (const name of Object.values(STATE_ATOMS).flat()) {
      this.#states[has(name) ? 'add' : 'delete'](name);
    }
    this.#reports.emit({ state });
  }

  #pixels({ x, y, width, height }: Rectangle): Rectangle {
    const { scale } = this.#with;
    const pixels = (own: number) => Math.round(own * scale);
    return { x: pixels(x), y: pixels(y), width: pixels(width), height: pixels(height) };
  }
}
