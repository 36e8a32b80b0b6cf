/*
 * Sets up the pages of plugins and the two places that show them, panels in windows of their own
 * and views in the main window. Both hosts take the same `pages`, so blocked requests, bridge
 * errors and page logs are reported in one way for either. Losing a page is handled by each host
 * itself. The caller receives all three, to close the hosts and to send events to the pages.
 */
import type { MainEvents, MainProcessState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import {
  createPluginPages,
  createPluginPanelHost,
  createPluginViewHost,
  type Dock,
  type PluginRuntime,
  type PluginRuntimeServices,
} from '#main/plugins';
import type { Shell } from '#platform';
import { messageOf, stableCode } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { loggableUrl } from '#shared/network';
import { textsIn } from '#shared/translations';

export interface PluginSurfacesOptions {
  shell: Pick<Shell, 'windows' | 'requests' | 'sessions' | 'menus'>;
  /** The script that gives plugins' pages their bridge. */
  bridgePath: string;
  dock: Dock;
  state: MainProcessState;
  events: Pick<MainEvents, 'mainWindow'>;
  logger: Pick<Logger, 'app'>;
  sendToRenderer: SendToRenderer;
  safeOpenExternal(url: string): Promise<void>;
  /**
   * May be called only once the plugin runtime exists, which the caller builds after these
   * surfaces.
   */
  invokePanelBridge: PluginRuntime['invokePanelBridge'];
  audit: PluginRuntimeServices['audit'];
}

export type PluginSurfaces = ReturnType<typeof composePluginSurfaces>;

/** Composes the windows of plugins, and their views in the main window. */
export function composePluginSurfaces(options: PluginSurfacesOptions) {
  const { shell, state, events, logger, sendToRenderer, audit } = options;
  const pages = createPluginPages({
    requests: shell.requests,
    sessions: shell.sessions,
    state,
    bridgePath: options.bridgePath,
    invokePanelBridge: options.invokePanelBridge,
    // The request's address passes through `loggableUrl` before it reaches the log, and `api`
    // records whether a view or a panel asked.
    onBlockedRequest({ pluginId, url, isView }) {
      const api = isView ? 'view.egress' : 'panel.egress';
      const data = { api, ok: false, url: loggableUrl(url) };
      const code = 'PERMISSION_DENIED';
      logger.app('plugin', 'warn', 'plugin.api', { pluginId, code, data });
    },
    onBridgeError(pluginId, channel, error) {
      // An error without a stable code of its own is logged under the general one.
      const code = stableCode(error) ?? 'PANEL_BRIDGE_FAILED';
      const data = { channel, error: messageOf(error) };
      logger.app('plugin', 'warn', 'plugin.panel.bridge', { pluginId, code, data });
    },
    log: (pluginId, line) => audit({ pluginId, ...line }),
  });
  const panels = createPluginPanelHost({
    windows: shell.windows,
    menus: shell.menus,
    pages,
    state,
    // The locale is resolved when the panel is lost, so the notice follows a language changed
    // since the start.
    onLost({ id: pluginId, manifest }, loss) {
      audit({ pluginId, api: 'page.lost', ok: false, errorCode: loss });
      const { text } = textsIn(resolveLocale(state.updaterLocale));
      const message = text('pluginNotice.panelLost', { name: manifest.name });
      sendToRenderer('toast', { message });
    },
  });
  const views = createPluginViewHost({
    windows: shell.windows,
    pages,
    dock: options.dock,
    events,
    state,
    openExternal: options.safeOpenExternal,
    // No toast in this case: the page is told which view is gone and why, with the fields of
    // `name` and the loss as `reason`.
    onLost(name, loss) {
      audit({ pluginId: name.pluginId, api: 'page.lost', ok: false, errorCode: loss });
      sendToRenderer('pluginViewLost', { ...name, reason: loss });
    },
  });

  return { pages, panels, views };
}
