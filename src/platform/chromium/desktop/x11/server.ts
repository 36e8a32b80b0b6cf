import x11, { type XClient, type XDisplay, type XEvent } from 'x11';
import type { Rectangle, Size } from '../../../contract/geometry.ts';

const ATOMS = [
  'ATOM',
  'CARDINAL',
  'STRING',
  'WM_CHANGE_STATE',
  'WM_CLASS',
  'WM_NAME',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_STATE',
  'WM_TRANSIENT_FOR',
  'WINDOW',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_MOVERESIZE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_DESKTOP',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_FULLSCREEN',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DIALOG',
] as const;
export type AtomName = (typeof ATOMS)[number];

const { eventMask } = x11;
const CONFIGURE_NOTIFY = 22;
const CLIENT_MESSAGE = 33;
const ANY_BUTTON = 0x1f00;

/** Where a window has the keyboard from; other events of this kind only pass it by. */
export const FOCUS_FROM = { parent: 0, child: 2, elsewhere: 3 };

/** The X server, in the words that this folder needs. Nothing here fails: windows come and go. */
export class XServer {
  readonly client: XClient;
  readonly root: number;
  readonly size: Size;
  /** Whether somebody frames, moves and focuses the windows. */
  hasManager = false;
  readonly #atoms: ReadonlyMap<AtomName, number>;
  readonly #namesOfProgram: number;
  readonly #listeners = new Map<number, (event: XEvent) => void>();

  private constructor(display: XDisplay, atoms: ReadonlyMap<AtomName, number>) {
    this.client = display.client;
    const [screen] = display.screen;
    this.root = screen?.root ?? 0;
    this.size = { width: screen?.pixel_width ?? 0, height: screen?.pixel_height ?? 0 };
    this.#atoms = atoms;
    this.#namesOfProgram = display.resource_mask;
    this.client.on('event', (event) => {
      const about = event.name === 'CreateNotify' ? event.parent : event.wid;
      this.#listeners.get(about)?.(event);
    });
  }

  /** Nothing without an X server that lets us in. */
  static async connect(): Promise<XServer | undefined> {
    // The client would take the first server of the machine, which the browser does not.
    if (!process.env.DISPLAY) return undefined;
    try {
      const display = await new Promise<XDisplay>((resolve, reject) => {
        const client = x11.createClient((error, value) => (error ? reject(error) : resolve(value)));
        client.on('error', reject);
      });
      const atoms = ATOMS.map(
        (name) =>
          new Promise<[AtomName, number]>((resolve, reject) => {
            display.client.InternAtom(false, name, (error, atom) =>
              error ? reject(error) : resolve([name, atom]),
            );
          }),
      );
      const server = new XServer(display, new Map(await Promise.all(atoms)));
      await server.lookForManager();
      return server;
    } catch {
      return undefined;
    }
  }

  async lookForManager(): Promise<void> {
    this.hasManager = (await this.words(this.root, '_NET_SUPPORTING_WM_CHECK')).length > 0;
  }

  atom(name: AtomName): number {
    return this.#atoms.get(name) ?? 0;
  }

  /** Hears what happens to a window; of the root, which windows are made in it. */
  listen(window: number, listener: (event: XEvent) => void): void {
    this.#listeners.set(window, listener);
    const own =
      window === this.root
        ? eventMask.SubstructureNotify | eventMask.PropertyChange
        : eventMask.StructureNotify | eventMask.PropertyChange | eventMask.FocusChange;
    this.client.ChangeWindowAttributes(window, { eventMask: own });
  }

  /** The server gives each program a range of its own for the names of its windows. */
  isOfSameProgram(window: number, other: number): boolean {
    return ((window ^ other) & ~this.#namesOfProgram) === 0;
  }

  forget(window: number): void {
    this.#listeners.delete(window);
  }

  /** Whether a button of the mouse is held down. */
  isPressing(): Promise<boolean> {
    return new Promise((resolve) => {
      this.client.QueryPointer(this.root, (error, pointer) =>
        resolve(!error && (pointer.keyMask & ANY_BUTTON) !== 0),
      );
    });
  }

  property(window: number, name: AtomName): Promise<Buffer> {
    return new Promise((resolve) => {
      this.client.GetProperty(0, window, this.atom(name), 0, 0, 1024, (error, value) =>
        resolve(error ? Buffer.alloc(0) : value.data),
      );
    });
  }

  async words(window: number, name: AtomName): Promise<number[]> {
    const data = await this.property(window, name);
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
  }

  setWords(window: number, name: AtomName, type: AtomName, words: readonly number[]): void {
    const data = Buffer.alloc(words.length * 4);
    for (const [index, word] of words.entries()) data.writeUInt32LE(word >>> 0, index * 4);
    this.client.ChangeProperty(0, window, this.atom(name), this.atom(type), 32, data);
  }

  setText(window: number, name: AtomName, type: AtomName, text: string): void {
    this.client.ChangeProperty(0, window, this.atom(name), this.atom(type), 8, Buffer.from(text));
  }

  /** Asks the window manager for something about a window. */
  ask(window: number, name: AtomName, words: readonly number[]): void {
    const event = Buffer.alloc(32);
    event[0] = CLIENT_MESSAGE;
    event[1] = 32;
    event.writeUInt32LE(window, 4);
    event.writeUInt32LE(this.atom(name), 8);
    for (const [index, word] of words.entries()) event.writeUInt32LE(word >>> 0, 12 + index * 4);
    const mask = eventMask.SubstructureNotify | eventMask.SubstructureRedirect;
    this.client.SendEvent(this.root, 0, mask, event);
  }

  /** Tells a window where on the screen it is, as a window manager does. */
  tellPlace(window: number, { x, y, width, height }: Rectangle): void {
    const event = Buffer.alloc(32);
    event[0] = CONFIGURE_NOTIFY;
    event.writeUInt32LE(window, 4);
    event.writeUInt32LE(window, 8);
    event.writeInt16LE(x, 16);
    event.writeInt16LE(y, 18);
    event.writeUInt16LE(width, 20);
    event.writeUInt16LE(height, 22);
    this.client.SendEvent(window, 0, eventMask.StructureNotify, event);
  }

  /** The place of a window's content on the screen. */
  bounds(window: number): Promise<Rectangle | undefined> {
    return new Promise((resolve) => {
      this.client.GetGeometry(window, (failed, size) => {
        if (failed) return resolve(undefined);
        this.client.TranslateCoordinates(window, this.root, 0, 0, (error, place) =>
          resolve(
            error
              ? undefined
              : { x: place.destX, y: place.destY, width: size.width, height: size.height },
          ),
        );
      });
    });
  }

  /** Leaves of a window only these parts. Does nothing on a server without shapes. */
  setShape(window: number, parts: readonly Rectangle[]): void {
    this.client.require('shape', (error, shape) => {
      if (error) return;
      const [set, bounding] = [0, 0];
      const rectangles = parts.map(({ x, y, width, height }): [number, number, number, number] => [
        x,
        y,
        width,
        height,
      ]);
      shape.Rectangles(set, bounding, window, 0, 0, rectangles);
    });
  }

  /** Calls the listener once the server is gone. */
  onGone(listener: () => void): void {
    // The client itself tells of no end when it was just speaking.
    this.client.stream.on('close', listener);
  }

  close(): void {
    this.client.terminate();
  }
}
