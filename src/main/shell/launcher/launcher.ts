/*
 * Keeps at most one launcher window, hidden between uses where the platform can hide windows, and
 * makes it on demand. Showing, toggling and warming up share the window and the pending creation
 * in the state, so requests that overlap end at the same window. A window that crashed, failed to
 * load or was closed leaves the state, and the next use builds a new one.
 */
import type { ApplicationLifecycleState, LauncherState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application, Displays, Rectangle, ShellWindow, Windows } from '#platform';
import { PLUGIN_LAUNCHER_TITLE } from '#shared/app';
import { messageOf } from '#shared/errors';
import { IPC } from '#shared/ipc';
import {
  applyPageRules,
  bridgeOptions,
  loadRendererPage,
  type RendererPage,
} from '../window/renderer-page.ts';

const PLUGIN_LAUNCHER_WIDTH = 620;
const PLUGIN_LAUNCHER_HEIGHT = 440;

export interface LauncherOptions {
  state: LauncherState & ApplicationLifecycleState;
  application: Pick<Application, 'locale'>;
  windows: Pick<Windows, 'create' | 'canHide'>;
  displays: Displays;
  platform: NodeJS.Platform;
  renderer: RendererPage;
  safeOpenExternal(url: string): Promise<void>;
  logger: Pick<Logger, 'app'>;
}

/** The small window that finds and opens plugins from anywhere on the desktop. */
export function createLauncher(options: LauncherOptions) {
  const { state, displays, platform, renderer } = options;
  const isMac = platform === 'darwin';

  /** In the middle of the display that the user points at. */
  function pluginLauncherBounds(): Rectangle {
    // A work area of 1920 by 1040 at the origin gives x = (1920 - 620) / 2 = 650 and y = (1040 -
    // 440) / 2 = 300.
    const { workArea } = displays.nearest(displays.cursor());
    return {
      x: Math.round(workArea.x + (workArea.width - PLUGIN_LAUNCHER_WIDTH) / 2),
      y: Math.round(workArea.y + (workArea.height - PLUGIN_LAUNCHER_HEIGHT) / 2),
      width: PLUGIN_LAUNCHER_WIDTH,
      height: PLUGIN_LAUNCHER_HEIGHT,
    };
  }

  async function openWindow(): Promise<ShellWindow> {
    const { x, y, width, height } = pluginLauncherBounds();
    const window = options.windows.create({
      title: PLUGIN_LAUNCHER_TITLE,
      size: { width, height },
      position: { x, y },
      show: false,
      page: bridgeOptions(renderer, options.application.locale),
      frame: 'none',
      transparent: true,
      backgroundColor: '#00000000',
      shadow: true,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullScreenable: false,
      skipTaskbar: true,
      alwaysOnTop: true,
      panel: isMac,
    });
    // Stored before the page has loaded, so a window found in the state may not be ready yet; the
    // creation promise tells when it is.
    state.pluginLauncherWindow = window;
    if (isMac) window.setVisibleOnAllWorkspaces(true);
    applyPageRules({ window, renderer, safeOpenExternal: options.safeOpenExternal });
    window.onBlur(() => {
      // Working in the developer tools takes the focus away, and the window has to stay for that.
      if (!window.page.devTools.isOpen) window.hide();
    });
    window.onHide(() => {
      // Where windows can't stay hidden, one that was dismissed is destroyed and the next use
      // starts from nothing.
      if (!options.windows.canHide) window.destroy();
    });
    // Without a page it has nothing to show; the next use makes a new one.
    window.page.onGone(() => window.destroy());
    window.onClosed(() => {
      // A late close of an old window must not clear a newer one from the state.
      if (state.pluginLauncherWindow === window) state.pluginLauncherWindow = null;
    });
    try {
      await loadRendererPage(window.page, renderer, { surface: 'plugin-launcher' });
    } catch (error) {
      // Otherwise an empty window would stay in the state and be reused. The error goes to
      // everyone who shares this creation.
      window.destroy();
      throw error;
    }
    return window;
  }

  /** The one launcher; everyone who asks while it is being made shares it. */
  function createPluginLauncherWindow(): Promise<ShellWindow> {
    // Asked before the window itself, since that is in the state while its page still loads.
    const running = state.pluginLauncherCreationPromise;
    if (running) return running;
    const existing = state.pluginLauncherWindow;
    if (existing && !existing.isDestroyed) return Promise.resolve(existing);
    // The promise is cleared after failure as well as success, so one failed load doesn't block
    // later tries.
    const creation = openWindow().finally(() => {
      if (state.pluginLauncherCreationPromise === creation) {
        state.pluginLauncherCreationPromise = null;
      }
    });
    state.pluginLauncherCreationPromise = creation;
    return creation;
  }

  async function showPluginLauncher(): Promise<void> {
    if (!state.applicationBooted) return;
    const window = await createPluginLauncherWindow();
    // It may have been closed or have crashed between the end of loading and this step.
    if (window.isDestroyed) return;
    // The window is reused, and the user may point at another display than last time.
    window.setBounds(pluginLauncherBounds());
    window.show();
    if (!isMac) {
      window.focus();
      window.raise();
    }
    // Sent at every showing, because a reused page doesn't load again and would not notice.
    window.page.send(IPC.event.pluginLauncherShown);
  }

  return {
    showPluginLauncher,

    /** Ahead of its first use, so that what is typed then goes to it: but only where nobody sees it. */
    prewarmPluginLauncher(): void {
      if (!options.windows.canHide) return;
      // Nobody waits for the warm-up, so its failure is only logged; the first real use tries
      // again.
      createPluginLauncherWindow().catch((error) => {
        options.logger.app('diagnostics', 'warn', 'plugin launcher warm-up failed', {
          data: messageOf(error),
        });
      });
    },

    async togglePluginLauncher(): Promise<void> {
      const window = state.pluginLauncherWindow;
      // A window that exists but is hidden, as after a warm-up, counts as closed and is shown.
      if (window && !window.isDestroyed && window.isVisible) window.hide();
      else await showPluginLauncher();
    },
  };
}
