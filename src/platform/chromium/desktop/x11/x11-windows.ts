import type { XEvent } from 'x11';
import type { Rectangle } from '../../../contract/geometry.ts';
import type { ShellWindow, WindowOptions } from '../../../contract/windows.ts';
import type { NativeWindow } from '../../../support/native-window.ts';
import { settleable } from '../../../support/settleable.ts';
import type { NewTarget } from '../../browser/targets.ts';
import type { ChromiumPage } from '../../page/page.ts';
import type { NativeView, OpenOptions, WindowSystem } from '../window-system.ts';
import type { XServer } from './server.ts';
import { X11View, type X11ViewOptions } from './x11-view.ts';
import { X11Window } from './x11-window.ts';

const WINDOW_TIMEOUT_MS = 10_000;

/** What the browser first calls the window of its developer tools. */
const TOOLS_TITLE = 'DevToolsApp';

export interface X11WindowsOptions extends Pick<X11ViewOptions, 'server' | 'focusOnPress'> {
  applicationName(): string;
  /** Pixels of the screen for one of the application's. */
  scale(): number;
}

/**
 * Windows on an X server. The browser shows each window as soon as it has made it; so each is
 * caught in the moment between, and kept in a window that is never on the screen until the
 * application shows it, with its page already painted.
 */
export class X11Windows implements WindowSystem {
  readonly drawsFrames = false;
  readonly canHide = true;
  readonly canEmbed = true;
  readonly #server: XServer;
  readonly #applicationName: () => string;
  readonly #scale: () => number;
  readonly #focusOnPress: X11ViewOptions['focusOnPress'];
  readonly #limbo: number;
  #expected: { mark: string; take(window: number): void } | undefined;
  /** New windows of whatever program, while one is expected. */
  readonly #examined = new Set<number>();
  readonly #windows = new Map<number, X11Window>();
  /** The last window that was taken: the browser's others are known by it. */
  #known = 0;

  constructor({ server, applicationName, scale, focusOnPress }: X11WindowsOptions) {
    this.#server = server;
    this.#applicationName = applicationName;
    this.#scale = scale;
    this.#focusOnPress = focusOnPress;
    const { client, root } = server;
    this.#limbo = client.AllocID();
    client.CreateWindow(this.#limbo, root, -100, -100, 1, 1, 0, 0, 0, 0, {
      overrideRedirect: true,
    });
    server.listen(root, (event) => this.#hear(event));
  }

  async open(
    opening: OpenOptions,
    page: ChromiumPage,
    options: WindowOptions,
    bounds: Rectangle,
  ): Promise<{ target: NewTarget; native: NativeWindow }> {
    const { target, id } = await this.#open(opening);
    const native = new X11Window({
      server: this.#server,
      id,
      page,
      options,
      parent: this.#idOf(options.parent),
      bounds,
      applicationName: this.#applicationName(),
      scale: this.#scale(),
      onGone: () => this.#windows.delete(id),
    });
    this.#windows.set(id, native);
    page.onWindowMessage(([kind]) => {
      if (kind === 'touch') native.takeKeys();
    });
    return { target, native };
  }

  async openView(
    opening: OpenOptions,
    page: ChromiumPage,
  ): Promise<{ target: NewTarget; native: NativeView }> {
    const { target, id } = await this.#open(opening);
    page.onWindowMessage(([kind]) => {
      if (kind === 'touch') this.#server.client.SetInputFocus(id, 2);
    });
    const native = new X11View({
      server: this.#server,
      id,
      limbo: this.#limbo,
      scale: this.#scale(),
      focusOnPress: this.#focusOnPress,
    });
    return { target, native };
  }

  #idOf(window: ShellWindow | undefined): number | undefined {
    return [...this.#windows.values()].find(({ page }) => page === window?.page)?.id;
  }

  async #open({
    browser,
    address,
    session,
    take,
  }: OpenOptions): Promise<{ target: NewTarget; id: number }> {
    const appeared = settleable<number>();
    const late = () => appeared.reject(new Error('the browser opened no window'));
    const timer = setTimeout(late, WINDOW_TIMEOUT_MS);
    // The browser names its windows after the addresses that they open with.
    const mark = new URL(address).host;
    this.#expected = { mark, take: appeared.resolve };
    // After its end, the server may give the names of its windows to any other program.
    browser.process.ended.then(() => {
      this.#known = 0;
    });
    try {
      const target = browser.targets.expect(address, take);
      await browser.process.openApplicationWindow(address, session);
      return { id: await appeared.promise, target: await target };
    } catch (error) {
      browser.targets.giveUp();
      throw error;
    } finally {
      clearTimeout(timer);
      this.#expected = undefined;
      for (const window of this.#examined) this.#server.forget(window);
      this.#examined.clear();
    }
  }

  #hear(event: XEvent): void {
    if (event.name === 'CreateNotify') {
      if (!event.overrideRedirect) this.#meet(event.wid);
    } else if (event.name !== 'PropertyNotify') return;
    else if (event.atom === this.#server.atom('_NET_ACTIVE_WINDOW')) this.#tellActive();
    else if (event.atom === this.#server.atom('_NET_SUPPORTING_WM_CHECK')) {
      this.#server.lookForManager();
    }
  }

  /** Pages open windows, too, and the browser by itself: nobody sees one that was not asked for. */
  #meet(window: number): void {
    const isOurs = this.#server.isOfSameProgram(window, this.#known);
    if (isOurs) this.#server.client.ReparentWindow(window, this.#limbo, 0, 0);
    else if (this.#expected) this.#examined.add(window);
    else return;
    const look = async () => {
      const names = (await this.#server.property(window, 'WM_CLASS')).toString();
      const expected = this.#expected;
      if (!expected || !names.includes(expected.mark)) return;
      this.#expected = undefined;
      this.#examined.delete(window);
      this.#known = window;
      this.#server.client.ReparentWindow(window, this.#limbo, 0, 0);
      expected.take(window);
    };
    this.#server.listen(window, ({ name, atom }) => {
      if (name === 'DestroyNotify') this.#server.forget(window);
      if (name !== 'PropertyNotify') return;
      if (atom === this.#server.atom('WM_CLASS')) look();
      else if (isOurs && atom === this.#server.atom('WM_NAME')) this.#showTools(window);
    });
    look();
  }

  async #showTools(window: number): Promise<void> {
    const { client, root } = this.#server;
    const title = await this.#server.property(window, 'WM_NAME');
    if (title.toString() !== TOOLS_TITLE) return;
    this.#server.forget(window);
    client.UnmapWindow(window);
    client.ReparentWindow(window, root, 0, 0);
    client.MapWindow(window);
  }

  async #tellActive(): Promise<void> {
    const [active] = await this.#server.words(this.#server.root, '_NET_ACTIVE_WINDOW');
    for (const [id, window] of this.#windows) window.setActive(id === active);
  }
}
