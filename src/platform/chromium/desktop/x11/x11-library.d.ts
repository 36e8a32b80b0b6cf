/** What the windows use of the package. Answers come through a callback, errors included. */
declare module 'x11/lib/index.js' {
  // `name` decides which other fields count: `parent` is read on ReparentNotify, `atom` on
  // PropertyNotify, `overrideRedirect` on CreateNotify.
  export interface XEvent {
    name: string;
    wid: number;
    parent: number;
    atom: number;
    overrideRedirect: boolean | number;
  }

  // Fields left out keep their value, so width and height alone resize a window without moving it.
  export interface XPlace {
    x?: number;
    y?: number;
    width?: number;
    height?: number;
    /** 0: above the others. */
    stackMode?: number;
  }

  type Answer<Value> = (error: Error | null | undefined, value: Value) => void;

  export interface XClient {
    on(event: 'event', listener: (event: XEvent) => void): this;
    /**
     * Requests without a callback can fail only through here, and Node throws an 'error' event
     * that has no listener.
     */
    on(event: 'error', listener: (error: Error) => void): this;
    on(event: 'end', listener: () => void): this;
    /**
     * Reserves a number only; no window exists until CreateWindow is called with it.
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
      values: { overrideRedirect?: boolean },
    ): void;
    /**
     * A new `eventMask` replaces this client's earlier one on the window, so pass all wanted bits
     * together.
     */
    ChangeWindowAttributes(
      window: number,
      values: { eventMask?: number; backgroundPixel?: number },
    ): void;
    ConfigureWindow(window: number, place: XPlace): void;
    /**
     * The place counts from the new parent's corner. A mapped window is unmapped and mapped again
     * on the way, which listeners hear as UnmapNotify.
     */
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    MapWindow(window: number): void;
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
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      units: number,
      data: Buffer,
    ): void;
    /**
     * Offset and length count units of four bytes: a length of 4 answers with at most 16 bytes. A
     * property that is not set gives empty data, not an error.
     */
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
    SendEvent(destination: number, propagate: number, mask: number, event: Buffer): void;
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
    require(extension: 'shape', answer: Answer<XShape>): void;
    terminate(): void;
  }

  export interface XShape {
    /**
     * `x` and `y` shift each rectangle: with x 10, one at 5 begins at 15.
     */
    Rectangles(
      operation: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rectangles: [x: number, y: number, width: number, height: number][],
    ): void;
  }

  export interface XDisplay {
    client: XClient;
    screen: { root: number; pixel_width: number; pixel_height: number }[];
  }

  // Each value is a bit of its own; join several with `|`.
  export const eventMask: Record<
    | 'FocusChange'
    | 'PropertyChange'
    | 'StructureNotify'
    | 'SubstructureNotify'
    | 'SubstructureRedirect',
    number
  >;
  export function createClient(answer: Answer<XDisplay>): XClient;

  const x11: { createClient: typeof createClient; eventMask: typeof eventMask };
  export default x11;
}
