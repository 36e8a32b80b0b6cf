import { type ApplicationAppearanceState, inTime } from '#main/core';
import type { Menus, ShellWindow, WindowOptions, Windows } from '#platform';
import { resolveLocale } from '#shared/locales';
import { PLUGIN_PAGE_CHANNELS, type PluginPanelWindowControlAction } from '#shared/plugins';
import { builtinWindowBackground } from '#shared/settings';
import { textsIn } from '#shared/translations';
import { stringOf } from '#shared/values';
import type { PluginPanelOpenRequest } from '../api/application.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { type PageLoss, watchPage } from './lost-pages.ts';
import { PLUGIN_PAGE_CLOSE_SETTLE_MS, type PluginPages } from './pages.ts';

/** The windows of plugins: each has at most one, a panel or a widget. */
export interface PluginPanelHost {
  /** Settles when the window stands. One that is there already only comes forward. */
  open(run: LoadedPlugin, request: PluginPanelOpenRequest): Promise<void>;
  /** The page may still say goodbye; settles when it is gone. */
  close(pluginId: string): Promise<void>;
  closePlugin(run: LoadedPlugin): Promise<void>;
  /** The plugin is being loaded again: its window waits for that, where it stands, and no longer. */
  hold(run: LoadedPlugin): void;
  /** Shows the page of the next run in the window that waits for it. */
  resume(run: LoadedPlugin): void;
  closeAll(): Promise<void>;
}

export interface PluginPanelHostOptions {
  windows: Pick<Windows, 'create'>;
  menus: Pick<Menus, 'popup'>;
  pages: PluginPages;
  state: Pick<ApplicationAppearanceState, 'updaterLocale' | 'pluginPanelTheme'>;
  /** The window was taken away, since nothing could be done in it any more. */
  onLost(run: LoadedPlugin, loss: PageLoss): void;
}

const PANEL_SIZE = { width: 480, height: 360 };
const PLUGIN_PANEL_MIN_SIZE = { width: 360, height: 280 };
const WIDGET_SIZE = { width: 220, height: 220 };
const PLUGIN_PANEL_WIDGET_MIN_SIZE = { width: 120, height: 120 };
const HOLD_MS = 15_000;

interface OpenPanel {
  run: LoadedPlugin;
  window: ShellWindow;
  /** Settles when the page has loaded. */
  loaded: Promise<void>;
  /** Runs out when no next run has come. */
  holding?: NodeJS.Timeout;
}

/**
 * The parts of a manifest that a window is made from. When they change, the panel needs a new
 * window.
 */
const windowSource = ({ manifest, path, permissions }: LoadedPlugin) =>
  JSON.stringify([path, manifest.ui, manifest.net, permissions.has('ui.microphone')]);

/** Reads the manifest's wishes for the window, as far as they make sense. */
function windowOptions({ manifest }: LoadedPlugin): Omit<WindowOptions, 'page' | 'title'> {
  const { ui = {} } = manifest;
  const isWidget = ui.shape === 'widget';
  const size = isWidget ? WIDGET_SIZE : PANEL_SIZE;
  const least = isWidget ? PLUGIN_PANEL_WIDGET_MIN_SIZE : PLUGIN_PANEL_MIN_SIZE;
  // A widget without a size gets the one of a panel, as callers have always given it.
  const wanted = (given: unknown, usual: number) => Number(stringOf(given, `${usual}`)) || 0;
  const common = {
    size: {
      width: Math.max(least.width, wanted(ui.width, PANEL_SIZE.width) || size.width),
      height: Math.max(least.height, wanted(ui.height, PANEL_SIZE.height) || size.height),
    },
    minimumSize: least,
    show: false,
    frame: 'none' as const,
    resizable: ui.resizable ?? !isWidget,
  };
  if (!isWidget) return common;
  return {
    ...common,
    transparent: true,
    backgroundColor: '#00000000',
    shadow: false,
    alwaysOnTop: ui.alwaysOnTop === true,
    skipTaskbar: true,
    maximizable: false,
    fullScreenable: false,
  };
}

function applyWindowControl(window: ShellWindow, action: PluginPanelWindowControlAction): void {
  if (action === 'minimize') window.minimize();
  else if (action === 'close') window.close();
  else if (action === 'toggleMaximize') {
    if (window.isMaximized) window.restore();
    else window.maximize();
  }
}

export function createPluginPanelHost(options: PluginPanelHostOptions): PluginPanelHost {
  const { pages, state } = options;
  const panels = new Map<string, OpenPanel>();

  /** A widget has no buttons. This is how its user gets rid of it, whatever the plugin has drawn. */
  function showWidgetMenu(window: ShellWindow, locale: string): void {
    const { text } = textsIn(resolveLocale(locale));
    const items = [
      {
        type: 'checkbox' as const,
        label: text('pluginPanelWidget.alwaysOnTop'),
        checked: window.isAlwaysOnTop,
        click: (isOnTop: boolean) => window.setAlwaysOnTop(isOnTop),
      },
      { type: 'separator' as const },
      { label: text('pluginPanelWidget.minimize'), click: () => window.minimize() },
      { label: text('pluginPanelWidget.close'), click: () => window.close() },
    ];
    options.menus.popup(items, window);
  }

  function create(run: LoadedPlugin, { title, htmlPath }: PluginPanelOpenRequest): OpenPanel {
    const isWidget = run.manifest.ui?.shape === 'widget';
    const locale = state.updaterLocale;
    const window = options.windows.create({
      backgroundColor: builtinWindowBackground(state.pluginPanelTheme),
      ...windowOptions(run),
      title,
      page: pages.optionsFor(run, isWidget ? 'widget' : 'panel'),
    });
    const { page } = window;
    pages.add({
      page,
      run,
      controlWindow(action) {
        if (action !== 'contextMenu') applyWindowControl(window, action);
        else if (isWidget) showWidgetMenu(window, locale);
        return window.isMaximized;
      },
    });
    const tellState = () =>
      page.send(PLUGIN_PAGE_CHANNELS.windowState, { maximized: window.isMaximized });
    window.onStateChange(tellState);
    page.onLoadFinished(tellState);
    window.onSystemMenu(({ refuse }) => refuse());
    window.onClosed(() => {
      if (panels.get(run.id)?.window === window) panels.delete(run.id);
    });
    watchPage(page, (loss) => {
      window.destroy();
      options.onLost(run, loss);
    });
    const loaded = page.loadFile(htmlPath).catch((error) => {
      window.destroy();
      throw error;
    });
    return { run, window, loaded };
  }

  async function close(pluginId: string): Promise<void> {
    const window = panels.get(pluginId)?.window;
    if (!window) return;
    const closed = new Promise<void>((resolve) => window.onClosed(resolve));
    window.close();
    await inTime(closed, PLUGIN_PAGE_CLOSE_SETTLE_MS);
    // A page must not outlive its plugin on screen.
    window.destroy();
  }

  return {
    async open(run, request) {
      // The window of a former run may still be on its way out.
      if (panels.get(run.id)?.run !== run) await close(run.id);
      run.ended.throwIfAborted();
      const panel = panels.get(run.id) ?? create(run, request);
      panels.set(run.id, panel);
      await panel.loaded;
      const { window } = panel;
      if (window.isMinimized) window.restore();
      window.show();
      window.focus();
    },
    close,
    async closePlugin(run) {
      if (panels.get(run.id)?.run === run) await close(run.id);
    },
    hold(run) {
      const panel = panels.get(run.id);
      if (panel?.run !== run) return;
      clearTimeout(panel.holding);
      panel.holding = setTimeout(() => void close(run.id), HOLD_MS).unref();
    },
    resume(run) {
      const panel = panels.get(run.id);
      if (!panel?.holding) return;
      clearTimeout(panel.holding);
      delete panel.holding;
      if (windowSource(run) !== windowSource(panel.run)) {
        void close(run.id);
        return;
      }
      panel.run = run;
      pages.handOver(panel.window.page, run);
      panel.window.page.reload({ ignoreCache: true });
    },
    async closeAll() {
      await Promise.all([...panels.keys()].map(close));
    },
  };
}
