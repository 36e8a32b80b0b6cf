import type { ApplicationAppearanceState } from '#main/core';
import { isLocalName } from '#main/network';
import type { BrowserSessions, Page, PageOptions, PageRequests, RequestSender } from '#platform';
import {
  isNetUrlAllowed,
  isPluginPanelWindowControlAction,
  PLUGIN_PAGE_ARGUMENTS,
  PLUGIN_PAGE_CHANNELS,
  type PluginPanelWindowControlAction,
  pluginFolderName,
  pluginPageEvent,
} from '#shared/plugins';
import { record, stringOf } from '#shared/values';
import { netDomains } from '../api/network/domains.ts';
import type { PageCalls } from '../api/page-calls.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { createLineLimit, type LogLine } from '../process/log-lines.ts';
import { createDroppedPaths } from './dropped-paths.ts';
import { THEME_ASSET_SCHEME } from './theme-assets.ts';

export type PluginPageKind = 'panel' | 'widget' | 'view';

/** A page of a plugin, and what it may do with its window when that is its own. */
export interface PluginSurface {
  readonly page: Page;
  readonly run: LoadedPlugin;
  /** Answers whether the window is maximised then. */
  readonly controlWindow?: (action: PluginPanelWindowControlAction) => boolean;
}

/**
 * All pages of plugins. The caller behind a page is known by the page itself, never by what it sends;
 * it stays known until the page is gone, for what a page says as it closes.
 */
export interface PluginPages {
  /** The options for a page of the plugin. */
  optionsFor(run: LoadedPlugin, kind: PluginPageKind): PageOptions;
  add(surface: PluginSurface): void;
  /** The page belongs to the plugin's next run from now on. */
  handOver(page: Page, run: LoadedPlugin): void;
  /** Tells the pages of one plugin, or of all. */
  tell(event: string, payload: unknown, run?: LoadedPlugin): void;
}

export interface PluginPagesOptions {
  requests: PageRequests;
  sessions: Pick<BrowserSessions, 'of'>;
  state: Pick<ApplicationAppearanceState, 'updaterLocale' | 'pluginPanelTheme'>;
  /** The script that gives pages their bridge. */
  bridgePath: string;
  /** The runtime is made later than what it can ask for. */
  invokePanelBridge: PageCalls;
  /** A page has asked for something that its plugin has not declared. */
  onBlockedRequest(request: { pluginId: string; url: string; isView: boolean }): void;
  /** A call has failed whose page does not wait for it. */
  onBridgeError(pluginId: string, channel: string, error: unknown): void;
  log(pluginId: string, line: LogLine): void;
}

/** Longest wait for a page that closes. */
export const PLUGIN_PAGE_CLOSE_SETTLE_MS = 1_000;
/** How long a page that has been closed may still be heard. */
const GOODBYE_MS = 1_000;
/** Of a page that tries one address after the other, the log has had enough then. */
const MAX_TOLD = 50;

export function createPluginPages(options: PluginPagesOptions): PluginPages {
  const { requests, state, invokePanelBridge } = options;
  const surfaces = new Map<
    Page,
    PluginSurface & { dropped: ReturnType<typeof createDroppedPaths> }
  >();

  async function call(
    { page }: RequestSender,
    [given, payload]: unknown[],
    mayRegisterFiles: boolean,
  ): Promise<unknown> {
    const surface = surfaces.get(page);
    if (!surface) {
      if (page.isDestroyed) return undefined;
      throw new Error('invalid panel invoker');
    }
    const channel = stringOf(given);
    const fields = record(payload) ?? {};
    const isFile = mayRegisterFiles && channel === 'fs.registerDropped';
    const droppedPath = isFile ? surface.dropped.take(fields.path) : undefined;
    return invokePanelBridge({
      run: surface.run,
      page,
      channel,
      payload: fields,
      ...(droppedPath !== undefined && { droppedPath }),
    });
  }

  requests.handle(PLUGIN_PAGE_CHANNELS.invoke, (sender, ...args) => call(sender, args, true));
  // Messages are answered, too: a page holds back what it sends while much of it is under way.
  requests.handle(PLUGIN_PAGE_CHANNELS.send, async (sender, ...args) => {
    const surface = surfaces.get(sender.page);
    if (!surface) return;
    await call(sender, args, false).catch((error) =>
      options.onBridgeError(surface.run.id, stringOf(args[0]), error),
    );
  });
  requests.listen(PLUGIN_PAGE_CHANNELS.drop, ({ page }, paths) => {
    if (!Array.isArray(paths)) return;
    surfaces.get(page)?.dropped.add(paths.filter((path) => typeof path === 'string'));
  });
  requests.handle(PLUGIN_PAGE_CHANNELS.windowControl, ({ page }, action) => {
    const control = surfaces.get(page)?.controlWindow;
    if (page.isDestroyed) return undefined;
    if (!control) throw new Error('invalid panel window control invoker');
    if (!isPluginPanelWindowControlAction(action)) {
      throw new Error('unsupported panel window control action');
    }
    return { maximized: control(action) };
  });

  return {
    optionsFor(run, kind) {
      const mayListen = kind !== 'view' && run.permissions.has('ui.microphone');
      const name = `wexa-plugin-${pluginFolderName(run.id)}`;
      const session = options.sessions.of(`persist:${name}`);
      const hosts = netDomains(run);
      // The owner of a public name could have it lead to a program on this computer.
      const isLocal = hosts.some((host) => isLocalName(host.replace(/^\*\./, '')));
      session.setPermissionHandler(
        ({ permission }) =>
          (isLocal && /-network$/.test(permission)) ||
          (permission === 'microphone' && run.permissions.has('ui.microphone')),
      );
      const { locale, theme, widget, view, development } = PLUGIN_PAGE_ARGUMENTS;
      return {
        bridge: { path: options.bridgePath },
        arguments: [
          `${locale}${encodeURIComponent(state.updaterLocale)}`,
          `${theme}${state.pluginPanelTheme}`,
          ...(kind === 'widget' ? [widget] : []),
          ...(kind === 'view' ? [view] : []),
          ...(run.development && kind !== 'view' ? [development] : []),
        ],
        session,
        site: {
          name,
          folder: run.path,
          hosts,
          schemes: [THEME_ASSET_SCHEME],
          mayListen,
        },
      };
    },

    add(surface) {
      const { page, run } = surface;
      const told = new Set<string>();
      const tellRefused = (url: string) => {
        const place = URL.parse(url)?.host ?? url;
        if (told.has(place) || told.size >= MAX_TOLD) return;
        told.add(place);
        options.onBlockedRequest({ pluginId: run.id, url, isView: !surface.controlWindow });
      };
      const domains = netDomains(run);
      surfaces.set(page, { ...surface, dropped: createDroppedPaths() });
      // The last messages of a closing page arrive when its window is gone already.
      page.onDestroyed(() => setTimeout(() => surfaces.delete(page), GOODBYE_MS).unref());
      page.onRequestRefused(tellRefused);
      const log = createLineLimit((line) => options.log(run.id, line));
      page.onScriptFailed((reason) => {
        // The plugin's author knows the files by their paths in the folder.
        const message = reason.replaceAll(`${URL.parse(page.url)?.origin}/`, '');
        log({ api: 'plugin.page', level: 'error', message });
      });
      // Elsewhere the page would still have its bridge, and with it what the plugin may do.
      page.onWillNavigate(({ url, isMainFrame, refuse }) => {
        const isOwn = URL.parse(url)?.origin === URL.parse(page.url)?.origin;
        if (isOwn || (!isMainFrame && isNetUrlAllowed(url, domains))) return;
        refuse();
        tellRefused(url);
      });
    },

    handOver(page, run) {
      const surface = surfaces.get(page);
      if (surface) surfaces.set(page, { ...surface, run });
    },

    tell(event, payload, only) {
      for (const { page, run } of surfaces.values()) {
        if (!page.isDestroyed && (!only || run === only)) {
          page.send(pluginPageEvent(event), payload);
        }
      }
    },
  };
}
