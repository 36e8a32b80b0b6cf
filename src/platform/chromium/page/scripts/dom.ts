/**
 * The little of a page's own globals that the scripts in this folder touch. They are compiled with
 * the programs, which have no document, and reach pages as source text.
 */
export interface PageEvent {
  detail?: unknown;
  relatedTarget?: PageNode | null;
  preventDefault(): void;
  defaultPrevented: boolean;
}

export interface PageNode {
  addEventListener(
    type: string,
    listener: (event: never) => void,
    options?: { capture?: boolean; once?: boolean; passive?: boolean },
  ): void;
  removeEventListener(type: string, listener: (event: never) => void): void;
  dispatchEvent(event: object): boolean;
}

export interface PageEventClass {
  new (
    type: string,
    init?: { detail?: unknown; relatedTarget?: PageNode },
  ): PageEvent & {
    initCustomEvent(type: string, bubbles: boolean, cancelable: boolean, detail: unknown): void;
  };
}

export interface PageWindow extends PageNode {
  readonly top: unknown;
  readonly document: PageNode & { createElement(name: string): PageNode };
  readonly CustomEvent: PageEventClass;
  readonly MouseEvent: PageEventClass;
  matchMedia(query: string): PageNode & { readonly matches: boolean };
  readonly File: new () => object;
}
