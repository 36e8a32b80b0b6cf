import type { MainEvents } from '#main/core';
import type { BrowserTabs, DockedPlace } from '#main/plugins';

export { createBrowserPreviewTool } from './preview-tool.ts';

export interface BrowserHostOptions {
  /**
   * The main window is where its pages stand. Whenever the window's own page loads, it knows none of
   * them any more.
   */
  events: Pick<MainEvents, 'mainWindow'>;
  /** Where the view stands whose plugin draws the frame of the pages. */
  dock: DockedPlace;
}

/** The built-in browser, whose pages are tabs of the main window's work panel. */
export interface BrowserHost extends BrowserTabs {
  /** Whether it can show a file of a session's project, or why not, in words for the agent. */
  previewWorkspaceFile(
    sessionId: string,
    path: string,
    root: string,
  ): { ok: true } | { ok: false; content: string };
}

/** Until it is built, it shows nothing. */
export function createBrowserHost(_: BrowserHostOptions): BrowserHost {
  return {
    choose() {},
    close() {},
    previewWorkspaceFile: () => ({
      ok: false,
      content:
        'BrowserPreview: the Browser plugin is disabled. Enable wexa.browser in Plugins to preview HTML.',
    }),
  };
}
