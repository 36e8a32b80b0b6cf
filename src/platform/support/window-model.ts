/*
 * Keeps what is known of one window and turns calls into commands for a `NativeWindow`. Commands
 * update the fields at once and run immediately, or queue in `#waiting` until `attach` brings the
 * native window. Reports from the system come back through `#report`, which corrects the fields
 * and finds the events by comparing with the previous report, not with the fields, so a commanded
 * change still gets its event when the system confirms it. `destroy` and `closed` both finish in
 * `#end`, after which no command is sent and reports are ignored.
 */
import type { Event, Refusable } from '../contract/events.ts';
import type { Rectangle, Size } from '../contract/geometry.ts';
import type { ShellImage } from '../contract/images.ts';
import type { Page } from '../contract/pages.ts';
import type { EmbeddedViews, ShellWindow, WindowOptions } from '../contract/windows.ts';
import { Emitter, emitRefusable } from './emitter.ts';
import type { NativeWindow, WindowReport, WindowState } from './native-window.ts';

export interface WindowModelOptions {
  id: number;
  page: Page;
  views: EmbeddedViews;
  options: WindowOptions;
  bounds: Rectangle;
  /** Ends the window on the screen, and its page, without asking anybody. */
  end(): void;
}

/**
 * Milliseconds in which a change of bounds followed by a new state counts as one action of the
 * system.
 */
const STRETCH_TIME = 300;

const sameBounds = (a: Rectangle, b: Rectangle) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

/**
 * The known state of a window, and the commands to it. A command shows in the reads at once; its
 * event comes with the system's report. Until the window is on the screen, commands wait.
 */
export class WindowModel implements ShellWindow {
  readonly id: number;
  readonly page: Page;
  readonly views: EmbeddedViews;
  readonly #collaborators: WindowModelOptions;
  #native: NativeWindow | undefined;
  #waiting: Array<(native: NativeWindow) => void> = [];
  #destroyed = false;
  /**
   * True when the window ended through `closed`, not through `destroy` alone.
   */
  #lost = false;
  #visible = false;
  #focused = false;
  #state: WindowState = 'normal';
  /** The state to which the window comes back from minimised or full screen. */
  #settled: 'normal' | 'maximized' = 'normal';
  #alwaysOnTop: boolean;
  minimumSize: Size;
  #bounds: Rectangle;
  /**
   * Reported bounds change these only in the normal state; `setBounds` changes them in every
   * state.
   */
  #normalBounds: Rectangle;
  /** The normal bounds before the last ones, and when those came. */
  #replaced: { bounds: Rectangle; at: number } | undefined;
  /** The system's last word, by which the events are told apart. */
  #reported: WindowReport;

  readonly #readyToShow = new Emitter();
  readonly #close = new Emitter<Refusable>();
  readonly #closed = new Emitter();
  readonly #move = new Emitter();
  readonly #resize = new Emitter();
  readonly #show = new Emitter();
  readonly #hide = new Emitter();
  readonly #focus = new Emitter();
  readonly #blur = new Emitter();
  readonly #stateChange = new Emitter();
  readonly #systemMenu = new Emitter<Refusable>();

  readonly onReadyToShow: Event = this.#readyToShow.event;
  readonly onClose: Event<Refusable> = this.#close.event;
  readonly onClosed: Event = this.#closed.event;
  readonly onMove: Event = this.#move.event;
  readonly onResize: Event = this.#resize.event;
  readonly onShow: Event = this.#show.event;
  readonly onHide: Event = this.#hide.event;
  readonly onFocus: Event = this.#focus.event;
  readonly onBlur: Event = this.#blur.event;
  readonly onStateChange: Event = this.#stateChange.event;
  readonly onSystemMenu: Event<Refusable> = this.#systemMenu.event;

  constructor(collaborators: WindowModelOptions) {
    this.#collaborators = collaborators;
    this.id = collaborators.id;
    this.page = collaborators.page;
    this.views = collaborators.views;
    this.#bounds = collaborators.bounds;
    this.#normalBounds = collaborators.bounds;
    this.#alwaysOnTop = collaborators.options.alwaysOnTop ?? false;
    this.minimumSize = collaborators.options.minimumSize ?? { width: 1, height: 1 };
    this.#reported = {
      visible: false,
      focused: false,
      state: 'normal',
      bounds: collaborators.bounds,
    };
    const { backgroundColor, show = true } = collaborators.options;
    // Nothing is attached yet, so both commands are queued, the colour ahead of `show`, so that it
    // is set before the window appears.
    if (backgroundColor) this.setBackgroundColor(backgroundColor);
    if (show) this.show();
  }

  /** The window is on the screen now: carries out what has waited for it. */
  attach(native: NativeWindow): void {
    if (this.#destroyed) return;
    this.#native = native;
    native.onReport((report) => this.#report(report));
    // `splice(0)` empties the queue before the first command runs, so each runs once and in the
    // order given.
    for (const command of this.#waiting.splice(0)) command(native);
  }

  get isLost() {
    return this.#lost;
  }
  get isDestroyed() {
    return this.#destroyed;
  }
  get isVisible() {
    return this.#visible;
  }
  get isFocused() {
    return this.#focused;
  }
  get isMinimized() {
    return this.#state === 'minimized';
  }
  get isMaximized() {
    return this.#state === 'maximized';
  }
  get isFullScreen() {
    return this.#state === 'fullscreen';
  }
  get isAlwaysOnTop() {
    return this.#alwaysOnTop;
  }
  get bounds() {
    return { ...this.#bounds };
  }
  get normalBounds() {
    return { ...this.#normalBounds };
  }

  show(): void {
    if (this.#destroyed) return;
    this.#visible = true;
    // The normal bounds are read when the command runs, so a `setBounds` made while it waited is
    // included.
    this.#command((native) => native.show(this.#normalBounds));
  }

  hide(): void {
    if (this.#destroyed) return;
    this.#visible = false;
    this.#focused = false;
    this.#command((native) => native.hide());
  }

  focus(): void {
    this.#command((native) => native.focus());
  }

  raise(): void {
    this.#command((native) => native.raise());
  }

  minimize(): void {
    this.#setState('minimized');
  }

  maximize(): void {
    this.#setState('maximized');
  }

  restore(): void {
    // A window minimised from maximised goes back to maximised, and a second `restore` makes it
    // normal. In full screen this does nothing.
    if (this.#state === 'minimized') this.#setState(this.#settled);
    else if (this.#state === 'maximized') this.#setState('normal');
  }

  setFullScreen(fullScreen: boolean): void {
    if (fullScreen) this.#setState('fullscreen');
    else if (this.#state === 'fullscreen') this.#setState(this.#settled);
  }

  close(): void {
    if (this.#destroyed) return;
    if (this.askToClose()) this.destroy();
  }

  /** Whether no listener refuses. For closes that come from the system. */
  askToClose(): boolean {
    return emitRefusable(this.#close, {});
  }

  destroy(): void {
    if (this.#destroyed) return;
    // If `end` leads to `closed` at once, the check in `#end` keeps `onClosed` from firing twice.
    this.#collaborators.end();
    this.#end();
  }

  /** The window is gone from the screen. */
  closed(): void {
    if (this.#destroyed) return;
    this.#lost = true;
    this.#end();
  }

  #end(): void {
    if (this.#destroyed) return;
    // Set before the event, so a listener that calls `close` or `destroy` returns at once rather
    // than ending the window again.
    this.#destroyed = true;
    this.#waiting = [];
    this.#native = undefined;
    this.#visible = false;
    this.#focused = false;
    this.#state = 'normal';
    this.#closed.emit();
  }

  setBounds(change: Partial<Rectangle>): void {
    if (this.#destroyed) return;
    // A partial change builds on the normal bounds: a width of 900 applied to 800 by 600 at 10, 20
    // gives 900 by 600 at 10, 20.
    const bounds = { ...this.#normalBounds, ...change };
    this.#normalBounds = bounds;
    // In other states the new bounds are only kept; `#setState` takes them over into `#bounds`
    // when the window is set back to normal.
    if (this.#state !== 'normal') return;
    this.#bounds = bounds;
    this.#command((native) => native.setBounds(bounds));
  }

  setMinimumSize(size: Size): void {
    this.minimumSize = size;
    this.#command((native) => native.setMinimumSize(size));
  }

  setBackgroundColor(color: string): void {
    this.#command((native) => native.setBackgroundColor(color));
  }

  setAlwaysOnTop(alwaysOnTop: boolean): void {
    if (this.#destroyed) return;
    this.#alwaysOnTop = alwaysOnTop;
    this.#command((native) => native.setAlwaysOnTop(alwaysOnTop));
  }

  setVisibleOnAllWorkspaces(visible: boolean): void {
    this.#command((native) => native.setVisibleOnAllWorkspaces(visible));
  }

  /** Only a system that blurs what lies behind its windows could follow. */
  setVibrancy(): void {}

  setOverlayIcon(image: ShellImage | null, description: string): void {
    this.#command((native) => native.setOverlayIcon(image, description));
  }

  /** The page has painted for the first time. */
  readyToShow(): void {
    if (!this.#destroyed) this.#readyToShow.emit();
  }

  #command(command: (native: NativeWindow) => void): void {
    if (this.#destroyed) return;
    if (this.#native) command(this.#native);
    else this.#waiting.push(command);
  }

  #setState(state: WindowState): void {
    if (this.#destroyed || this.#state === state) return;
    this.#enter(state);
    if (state === 'normal') this.#bounds = this.#normalBounds;
    this.#command((native) => native.setState(state));
  }

  #enter(state: WindowState): void {
    this.#state = state;
    // Minimised and full screen are not remembered here: maximised, then minimised, then restored
    // gives maximised.
    if (state === 'normal' || state === 'maximized') this.#settled = state;
  }

  #report(report: Partial<WindowReport>): void {
    if (this.#destroyed) return;
    const before = this.#reported;
    const now = { ...before, ...report };
    this.#reported = now;
    // Only fields that the report names are taken over. One left out keeps what a command has set,
    // even if the last report said otherwise.
    if (report.visible !== undefined) this.#visible = now.visible;
    if (report.focused !== undefined) this.#focused = now.focused;
    if (report.state !== undefined) {
      // Some systems resize a window first, and say afterwards that they have maximised it.
      const isStretched = now.state !== 'normal' && before.state === 'normal';
      // Say the normal bounds are 800 by 600, a report brings 1920 by 1040, and 50 ms later one
      // says maximised. The 800 by 600 kept in `#replaced` become the normal bounds again;
      // otherwise the stretched size would count as normal.
      if (isStretched && this.#replaced && Date.now() - this.#replaced.at < STRETCH_TIME) {
        this.#normalBounds = this.#replaced.bounds;
      }
      this.#enter(now.state);
    }
    // Handled after the state: when one report brings both, the bounds belong to the new state,
    // and a maximised size is not taken for the normal one.
    if (report.bounds !== undefined) {
      this.#bounds = now.bounds;
      // A report that only echoes `setBounds` equals the normal bounds already and leaves
      // `#replaced` alone.
      if (this.#state === 'normal' && !sameBounds(now.bounds, this.#normalBounds)) {
        this.#replaced = { bounds: this.#normalBounds, at: Date.now() };
        this.#normalBounds = now.bounds;
      }
    }

    // Events come after the fields are set, so listeners read the new state. A report that repeats
    // the last one raises nothing.
    if (now.visible !== before.visible) (now.visible ? this.#show : this.#hide).emit();
    if (now.state !== before.state) this.#stateChange.emit();
    if (!sameBounds(now.bounds, before.bounds)) {
      const { x, y, width, height } = before.bounds;
      // Dragging the left edge changes both x and width, so both events come.
      if (now.bounds.x !== x || now.bounds.y !== y) this.#move.emit();
      if (now.bounds.width !== width || now.bounds.height !== height) this.#resize.emit();
    }
    if (now.focused !== before.focused) (now.focused ? this.#focus : this.#blur).emit();
  }
}
