/**
 * The little of a page's own globals that the scripts in this folder touch. They are compiled with
 * the programs, which have no document, and reach pages as source text.
 */
export interface PageEvent {
  readonly defaultPrevented: boolean;
  /** The user did it, and no script. */
  readonly isTrusted: boolean;
  /** A listener keeps it from going on to the next element. */
  readonly cancelBubble: boolean;
  /**
   * Set only while listeners run; null once the dispatch is over.
   */
  readonly currentTarget: unknown;
  /**
   * 1 while capturing, 2 at the target, 3 while bubbling, 0 outside a dispatch.
   */
  readonly eventPhase: number;
  preventDefault(): void;
  stopImmediatePropagation(): void;
  /**
   * From the innermost target outwards. The path usually ends with the document and the window,
   * which lack most members of an element. It is empty after the dispatch.
   */
  composedPath(): PageElement[];
}

export interface PageCustomEvent extends PageEvent {
  readonly detail: unknown;
  /**
   * Lets one event object be dispatched again with a new detail. It has no effect while that event
   * is being dispatched, so a nested sending needs an event of its own.
   */
  initCustomEvent(type: string, bubbles: boolean, cancelable: boolean, detail: unknown): void;
}

export interface PageKeyEvent extends PageEvent {
  readonly type: string;
  readonly key: string;
  /**
   * The place of the key on the keyboard, whatever the layout; `key` is the sign it gives there.
   */
  readonly code: string;
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}

export interface PageDragEvent extends PageEvent {
  /**
   * While dragging over, the types can be read but not the data. Setting `dropEffect` chooses what
   * the drop would do.
   */
  readonly dataTransfer: { readonly types: readonly string[]; dropEffect: string } | null;
}

export interface PageNavigateEvent extends PageEvent {
  readonly destination: { readonly url: string };
  /** The name for the file when it is a download. */
  readonly downloadRequest: string | null;
}

export interface PagePointerEvent extends PageEvent {
  /**
   * A node can pass between worlds here, as each world gets its own wrapper of it; the page script
   * receives its port this way.
   */
  readonly relatedTarget: PageNode | null;
  readonly button: number;
  /**
   * A bit for each button held now, 1 being the main one, whereas `button` is the one that
   * changed.
   */
  readonly buttons: number;
  readonly pointerId: number;
  /**
   * Measured on the screen, so it stays meaningful while the window itself moves.
   */
  readonly screenX: number;
  readonly screenY: number;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}

/** The document's policy has kept it from loading something. */
export interface PageRefusalEvent extends PageEvent {
  /**
   * Not always an address: it can be a word such as "inline" or "eval".
   */
  readonly blockedURI: string;
}

/** Events by their type; all others are plain ones. */
interface PageEvents {
  keydown: PageKeyEvent;
  keyup: PageKeyEvent;
  click: PagePointerEvent;
  auxclick: PagePointerEvent;
  dblclick: PagePointerEvent;
  mouseup: PagePointerEvent;
  pointerdown: PagePointerEvent;
  pointermove: PagePointerEvent;
  dragover: PageDragEvent;
  drop: PageDragEvent;
  securitypolicyviolation: PageRefusalEvent;
}

interface ListenerOptions {
  /**
   * Part of a listener's identity: removing one needs the same value as adding it.
   */
  capture?: boolean;
  once?: boolean;
  passive?: boolean;
}

export interface PageNode {
  /**
   * Must stay before the general form, so that known types give their listeners the exact event.
   */
  addEventListener<Type extends keyof PageEvents>(
    type: Type,
    listener: (event: PageEvents[Type]) => void,
    options?: ListenerOptions,
  ): void;
  /**
   * `never` as the parameter accepts a listener for any kind of event.
   */
  addEventListener(type: string, listener: (event: never) => void, options?: ListenerOptions): void;
  removeEventListener(
    type: string,
    listener: (event: never) => void,
    options?: ListenerOptions,
  ): void;
  /**
   * Runs the listeners before it returns, which is why a crossing can read the answer to a call
   * right after sending it.
   */
  dispatchEvent(event: object): boolean;
}

export interface PageElement extends PageNode {
  /**
   * Optional, like `matches`, because a composed path also holds nodes that are no elements.
   */
  readonly localName?: string;
  matches?(selector: string): boolean;
  /**
   * A string on HTML links but an object on SVG ones, so it has to be checked before use.
   */
  readonly href?: unknown;
  readonly target?: string;
  readonly dataset?: Readonly<Record<string, string | undefined>>;
  readonly style: { cssText: string };
  hidden: boolean;
  setAttribute(name: string, value: string): void;
  append(...children: PageElement[]): void;
  attachShadow(options: { mode: 'closed' }): PageElement;
  setPointerCapture(pointer: number): void;
}

export interface PageWindow extends PageNode {
  /**
   * Only good for comparing with the window itself, which tells a page from a frame.
   */
  readonly top: unknown;
  readonly location: { readonly href: string; readonly origin: string };
  readonly document: PageNode & {
    exitPictureInPicture(): Promise<void>;
    title: string;
    readonly visibilityState: string;
    /** Absent in documents that are no HTML. */
    readonly head: PageElement | null;
    readonly documentElement: PageElement | null;
    createElement(name: string): PageElement;
  };
  readonly screen: PageNode;
  readonly navigation: PageNode;
  readonly CustomEvent: new (type: string, init?: { detail?: unknown }) => PageCustomEvent;
  readonly MouseEvent: new (type: string, init: { relatedTarget: PageNode }) => PagePointerEvent;
  readonly File: new () => object;
  readonly Notification: new (
    title: string,
    options: { body: string },
  ) => PageNode & { close(): void };
  readonly XMLHttpRequest: new () => {
    readonly status: number;
    /**
     * With `later` false, `send` blocks the page until the answer is there.
     */
    open(method: string, address: string, later: boolean): void;
    setRequestHeader(name: string, value: string): void;
    send(): void;
  };
  readonly MutationObserver: new (
    changed: () => void,
  ) => {
    observe(node: PageNode, what: Record<string, boolean>): void;
  };
  matchMedia(query: string): PageNode & { readonly matches: boolean };
  getComputedStyle(element: PageElement): { getPropertyValue(name: string): string };
}
