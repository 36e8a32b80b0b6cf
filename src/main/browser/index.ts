import type { ShellWindow } from '#platform';

/** The built-in browser, whose pages are tabs of the main window's work panel. */
export interface BrowserHost {
  /** The window that its pages stand in; null once that is gone. */
  setWindow(window: ShellWindow | null): void;
  /** The window's page loads anew and knows none of the browser's pages any more. */
  disposeGuest(): void;
  /** Whether it can show a file of a session's project, or why not, in words for the agent. */
  previewWorkspaceFile(
    sessionId: string,
    path: string,
    root: string,
  ): { ok: true } | { ok: false; content: string };
}

/** Until it is built, it shows nothing. */
export function createBrowserHost(): BrowserHost {
  return {
    setWindow() {},
    disposeGuest() {},
    previewWorkspaceFile: () => ({
      ok: false,
      content:
        'BrowserPreview: the Browser plugin is disabled. Enable wexa.browser in Plugins to preview HTML.',
    }),
  };
}
