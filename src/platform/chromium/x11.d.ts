/** The part of the package that we use. Requests answer through a callback, errors included. */
declare module 'x11' {
  import type { Duplex } from 'node:stream';

  // One shape stands for all kinds of events. The server fills in just the fields that belong to a
  // kind, so check `name` before reading the others, although the types promise them all.
  export interface XEvent {
    name: string;
    /**
     * The server's clock in milliseconds, not the time of day. It has 32 bits and starts again
     * from 0 after about 49.7 days.
     */
    time: number;
    /** Where the keyboard came from, or went. */
    detail: number;
    keycode: number;
    buttons: number;
    /**
     * Written in lower case here, but `rootX` and `rootY` in the answer of `QueryPointer`.
     */
    rootx: number;
    rooty: number;
    owner: number;
    requestor: number;
    selection: number;
    target: number;
    /**
     * In the event that answers `ConvertSelection`, 0 means that the owner could not deliver the
     * target.
     */
    property: number;
    atom: number;
    state: number;
    wid: number;
    parent: number;
    overrideRedirect: boolean | number;
  }

  // A field that is left out keeps its value: `{ x: 10, y: 20 }` moves a window without resizing
  // it.
  export interface XPlace {
    x?: number;
    y?: number;
    width?: number;
    height?: number;
    /** 0: above the others. */
    stackMode?: number;
  }

  // Look at `error` first: `value` is typed as present even when the request failed.
  type Answer<T> = (error: Error | null | undefined, value: T) => void;

  export interface XShape {
    Rectangles(
      operation: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rectangles: [x: number, y: number, width: number, height: number][],
    ): void;
  }

  export interface XClient {
    on(event: 'event', listener: (event: XEvent) => void): this;
    on(event: 'error', listener: (error: Error) => void): this;
    readonly stream: Duplex;
    /**
     * Returns at once, since the client picks ids from its own range; the id names nothing until a
     * request such as `CreateWindow` uses it.
     */
    AllocID(): number;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      windowClass: number,
      visual: number,
      values: { eventMask?: number; overrideRedirect?: boolean; doNotPropagateMask?: number },
    ): void;
    /**
     * `eventMask` replaces what this client had chosen on the window before, so pass the wanted
     * masks together, joined with `|`.
     */
    ChangeWindowAttributes(
      window: number,
      values: { eventMask?: number; backgroundPixel?: number },
    ): void;
    ConfigureWindow(window: number, place: XPlace): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    MapWindow(window: number): void;
    DestroyWindow(window: number): void;
    UnmapWindow(window: number): void;
    SetInputFocus(window: number, revertTo: number): void;
    GetGeometry(window: number, answer: Answer<{ width: number; height: number }>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      answer: Answer<{ destX: number; destY: number }>,
    ): void;
    GetImage(
      format: number,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
    /**
     * Fails when another client holds the same combination, which the callback learns. The
     * modifiers must match exactly: with Caps Lock on, the same keys are another combination and
     * need a grab of their own.
     */
    GrabKey(
      window: number,
      ownerEvents: number,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
      answer: Answer<void>,
    ): void;
    GrabButton(
      window: number,
      ownerEvents: number,
      eventMask: number,
      pointerMode: number,
      keyboardMode: number,
      confineTo: number,
      cursor: number,
      button: number,
      modifiers: number,
    ): void;
    /**
     * Lets events flow again after a grab in synchronous mode has frozen the pointer or keyboard;
     * without it the device stays frozen while the grab lasts.
     */
    AllowEvents(mode: number, time: number): void;
    UngrabKey(window: number, keycode: number, modifiers: number): void;
    /**
     * The first row belongs to keycode `first`, the next to `first + 1`. Keycodes 8 to 255 take a
     * `count` of 248.
     */
    GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void;
    QueryPointer(
      window: number,
      answer: Answer<{ rootX: number; rootY: number; keyMask: number }>,
    ): void;
    SetSelectionOwner(owner: number, selection: number, time?: number): void;
    GetSelectionOwner(selection: number, answer: Answer<number>): void;
    /**
     * The text does not come back here: the owner writes it to `property` of the requestor, an
     * event reports that, and `GetProperty` fetches it.
     */
    ConvertSelection(
      requestor: number,
      selection: number,
      target: number,
      property: number,
      time: number,
    ): void;
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      units: number,
      data: Buffer,
      answer?: Answer<void>,
    ): void;
    /**
     * `offset` and `length` count units of four bytes, `bytesAfter` single bytes. Of 100 bytes,
     * offset 0 and length 10 give 40 and leave 60; the next offset is 10. `remove` takes effect
     * only when nothing is left after the part read.
     */
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ type: number; bytesAfter: number; data: Buffer }>,
    ): void;
    SendEvent(destination: number, propagate: number, mask: number, event: object): void;
    /**
     * Must stand before the general overload, as the first match wins and 'shape' would otherwise
     * answer `unknown`.
     */
    require(extension: 'shape', answer: Answer<XShape>): void;
    require(extension: string, answer: Answer<unknown>): void;
    terminate(): void;
  }

  export interface XDisplay {
    client: XClient;
    resource_mask: number;
    screen: { root: number; pixel_width: number; pixel_height: number }[];
    min_keycode: number;
    max_keycode: number;
  }

  export const eventMask: Record<
    | 'ButtonPress'
    | 'FocusChange'
    | 'KeyPress'
    | 'KeyRelease'
    | 'PropertyChange'
    | 'StructureNotify'
    | 'SubstructureNotify'
    | 'SubstructureRedirect',
    number
  >;
  // Returns the client before the connection stands, so an 'error' listener can be added at once;
  // the display comes through the callback.
  export function createClient(answer: Answer<XDisplay>): XClient;

  /** The class of a window that nobody sees. */
  export const InputOnly: number;

  const x11: {
    createClient: typeof createClient;
    eventMask: typeof eventMask;
    InputOnly: typeof InputOnly;
  };
  export default x11;
}
