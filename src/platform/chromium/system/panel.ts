import type { Event, ShellWindow, Size } from '#platform';

/** A small window that shows a page of the layer's own: a question, a file picker, a menu. */
export interface PanelOptions {
  title: string;
  size: Size;
  /** The whole document. Its scripts reach the layer by `ask(request)`, a global function. */
  html: string;
  /**
   * "dialog": centred over its owner, in front of it, with the system's frame. "popup": at the
   * pointer, without a frame, closed as soon as it loses the focus.
   */
  kind: 'dialog' | 'popup';
  owner?: ShellWindow;
  /** Answers what the page asks; a failure reaches the page as a rejection with its message. */
  answer(request: unknown): unknown;
}

export interface Panel {
  close(): void;
  /** Once, whoever closed it; also when it could not be opened. */
  readonly onClosed: Event;
}

export type OpenPanel = (options: PanelOptions) => Panel;
