/*
 * Runs menu and key actions directly on a window or its page, then reports the maximised and
 * full-screen flags. Two actions go to callbacks supplied by the caller; the others are looked up
 * in a table keyed by action name. The module keeps no window of its own, so the main window is
 * asked for at each call.
 */
import type { ShellWindow } from '#platform';
import type { NativeMenuAction } from '#shared/app';
import type { WindowFlags } from '#shared/ipc';

const ZOOM_STEP = 1.1;
const MIN_ZOOM = 0.5;
const MAX_ZOOM = 3;

const ACTIONS: Record<
  Exclude<NativeMenuAction, 'restoreMainWindow' | 'toggleMainWindow'>,
  (window: ShellWindow) => void
> = {
  undo: ({ page }) => page.edit('undo'),
  redo: ({ page }) => page.edit('redo'),
  cut: ({ page }) => page.edit('cut'),
  copy: ({ page }) => page.edit('copy'),
  paste: ({ page }) => page.edit('paste'),
  selectAll: ({ page }) => page.edit('selectAll'),
  reload: ({ page }) => page.reload(),
  zoomIn({ page }) {
    // Steps multiply, so zooming in from 1 gives 1.1, then 1.21; from 2.9 the product 3.19 is cut
    // to 3.
    page.zoomFactor = Math.min(MAX_ZOOM, page.zoomFactor * ZOOM_STEP);
  },
  zoomOut({ page }) {
    page.zoomFactor = Math.max(MIN_ZOOM, page.zoomFactor / ZOOM_STEP);
  },
  resetZoom({ page }) {
    page.zoomFactor = 1;
  },
  toggleFullScreen: (window) => window.setFullScreen(!window.isFullScreen),
  minimize: (window) => window.minimize(),
  toggleMaximize,
  close: (window) => window.close(),
};

export function toggleMaximize(window: ShellWindow): void {
  if (window.isMaximized) window.restore();
  else window.maximize();
}

/** Both are false for a window that has gone. */
export function flagsOf(window: ShellWindow | null): WindowFlags {
  const isThere = window !== null && !window.isDestroyed;
  return {
    maximized: isThere && window.isMaximized,
    fullScreen: isThere && window.isFullScreen,
  };
}

export interface NativeActionOptions {
  getMainWindow(): ShellWindow | null;
  restoreMainWindow(): void;
  toggleMainWindow(): void;
}

/** Actions of menus and keys on a window that do not ask its page. */
export interface NativeActions {
  /** Answers how the window is afterwards; without a window nothing happens. */
  executeNativeMenuAction(action: NativeMenuAction, target?: ShellWindow | null): WindowFlags;
  /** The same for a menu, which waits for no answer. */
  dispatchNativeMenuAction(action: NativeMenuAction): void;
}

export function createNativeActions(options: NativeActionOptions): NativeActions {
  // Only an omitted or undefined target falls back to the main window; an explicit null stays
  // null, runs no table action and yields two false flags.
  function executeNativeMenuAction(
    action: NativeMenuAction,
    target: ShellWindow | null = options.getMainWindow(),
  ): WindowFlags {
    // Handled before the target check, so these work with no window at all. The main window is
    // fetched again afterwards, as the callback may have changed it.
    if (action === 'restoreMainWindow' || action === 'toggleMainWindow') {
      options[action]();
      return flagsOf(options.getMainWindow());
    }
    if (target && !target.isDestroyed && !target.page.isDestroyed) ACTIONS[action](target);
    return flagsOf(target);
  }

  return {
    executeNativeMenuAction,
    dispatchNativeMenuAction(action: NativeMenuAction): void {
      executeNativeMenuAction(action);
    },
  };
}
