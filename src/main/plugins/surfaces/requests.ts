import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ApplicationAppearanceState, IpcRegistrar } from '#main/core';
import { pathIsWithin } from '#node/files';
import type { Windows } from '#platform';
import type { PluginViewDescriptor } from '#shared/ipc';
import {
  BROWSER_PLUGIN_ID,
  BROWSER_VIEW_ID,
  type PluginViewContribution,
  resolvePluginLocalizedString,
} from '#shared/plugins';
import { panelOf } from '../api/application.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { PluginRuntime } from '../process/runtime.ts';
import type { PluginPanelHost } from './panels.ts';
import type { PluginViewHost, ViewName } from './views.ts';

/**
 * The tabs of the built-in browser. All of them show in one docked view, so what the page asks about
 * views is, for that one, said to them.
 */
export interface BrowserTabs {
  /**
   * Chooses a session's tab, or without a tab the one that was last chosen there. `location` is what
   * the tab shows unless it has shown something already.
   */
  setChromeSession(sessionId: string, tabId?: string, location?: string): void;
  /** Gives the web page of the chosen tab the keyboard, as soon as it is on screen. */
  focus(): void;
  /** Without a tab, closes all of the session. */
  close(sessionId: string, tabId?: string): void;
}

export interface PluginUiIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  windows: Pick<Windows, 'canEmbed'>;
  plugins: Pick<PluginRuntime, 'getLoaded' | 'listLoaded'>;
  panels: PluginPanelHost;
  views: PluginViewHost;
  browserTabs: BrowserTabs;
  /** Runs a plugin that has ended, unless the user has switched it off. */
  startAgain(pluginId: string): Promise<void>;
  state: Pick<ApplicationAppearanceState, 'updaterLocale' | 'pluginKeybindings'>;
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
  currentWorkspacePath(): string | null;
}

/** The view in which the built-in browser's pages stand. */
const isBrowser = ({ pluginId, viewId }: ViewName) =>
  pluginId === BROWSER_PLUGIN_ID && viewId === BROWSER_VIEW_ID;

/** The file of a view's page; nothing when it isn't there, or lies outside the plugin's folder. */
function pageOf({ path }: LoadedPlugin, { entry }: PluginViewContribution): string | undefined {
  const file = join(path, entry);
  return pathIsWithin(path, file) && existsSync(file) ? file : undefined;
}

/** Registers the requests with which the window shows what plugins have drawn. */
export function registerPluginUiIpc(options: PluginUiIpcOptions): void {
  const { registrar, plugins, panels, views, browserTabs, state } = options;

  const isActive = ({ id }: LoadedPlugin) =>
    options.pluginActiveInProject(id, options.currentWorkspacePath() ?? undefined);

  function viewsOf(run: LoadedPlugin): PluginViewDescriptor[] {
    if (!run.permissions.has('ui.view') || !isActive(run)) return [];
    const { id: pluginId, manifest } = run;
    return (manifest.contributes?.views ?? []).flatMap((view, index) => {
      if (!view.id || !view.entry || !pageOf(run, view)) return [];
      return {
        pluginId,
        viewId: view.id,
        ref: `${pluginId}/${view.id}`,
        title: resolvePluginLocalizedString(view.title, state.updaterLocale, view.id),
        pluginName: manifest.name,
        ...(typeof view.icon === 'string' && { icon: view.icon }),
        order: Number.isFinite(view.order) ? Number(view.order) : index,
      };
    });
  }

  registrar.handle('pluginOpenPanel', async (pluginId) => {
    const run = plugins.getLoaded(pluginId);
    if (!run) throw new Error('plugin not loaded');
    if (!run.manifest.ui?.panel) throw new Error('plugin has no panel');
    if (!run.permissions.has('ui.panel')) throw new Error('PERMISSION_DENIED: ui.panel');
    await panels.open(run, panelOf(run, undefined, state.updaterLocale));
    return { ok: true };
  });

  registrar.handle('pluginViews', () =>
    plugins
      .listLoaded()
      .flatMap(viewsOf)
      .sort(
        (one, other) =>
          one.order - other.order ||
          one.pluginName.localeCompare(other.pluginName) ||
          one.viewId.localeCompare(other.viewId),
      ),
  );

  registrar.handle('pluginViewOpen', async (wanted) => {
    const { pluginId, viewId, sessionId, tabId, location, isAgain } = wanted;
    if (isAgain && !plugins.getLoaded(pluginId)) await options.startAgain(pluginId);
    const run = plugins.getLoaded(pluginId);
    if (!run) throw new Error('plugin not loaded');
    if (!run.permissions.has('ui.view')) throw new Error('PERMISSION_DENIED: ui.view');
    if (!isActive(run)) throw new Error('plugin is not active in this project');
    const view = run.manifest.contributes?.views?.find(({ id }) => id === viewId);
    if (!view) throw new Error('plugin has no such view');
    const htmlPath = pageOf(run, view);
    if (!htmlPath) throw new Error('view entry missing');
    const name = { pluginId, viewId };
    if (isBrowser(name) && sessionId) browserTabs.setChromeSession(sessionId, tabId, location);
    views.open(run, {
      viewId,
      title: resolvePluginLocalizedString(view.title, state.updaterLocale, run.manifest.name),
      htmlPath,
      location: isBrowser(name) ? undefined : location,
    });
    return { ok: true, isEmbedded: options.windows.canEmbed };
  });

  registrar.handle('pluginViewClose', ({ sessionId, tabId, ...name }) => {
    if (isBrowser(name) && sessionId !== undefined) browserTabs.close(sessionId, tabId);
    else views.close(name);
    return { ok: true };
  });

  registrar.handle('pluginViewSetBounds', ({ holes = [], ...bounds }) => {
    views.setBounds(bounds, holes);
    return { ok: true };
  });

  registrar.handle('pluginViewSetVisible', ({ visible, sessionId, keys, ...name }) => {
    if (keys) state.pluginKeybindings = keys;
    if (visible && isBrowser(name) && sessionId) browserTabs.setChromeSession(sessionId);
    views.setVisible(name, visible === true);
    return { ok: true };
  });

  registrar.handle('pluginViewFocus', (name) => {
    views.focus(name);
    if (isBrowser(name)) browserTabs.focus();
    return { ok: true };
  });
}
