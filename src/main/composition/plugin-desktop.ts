/*
 * Builds the handlers through which plugins reach the application, notifications, clipboard,
 * browser, themes and shortcuts, and merges them into one `handlers` object. Themes share their
 * assets and settings with the other parts, and changes to contributed themes are announced on
 * `events.plugins` at a limited pace. The caller spreads `handlers` into the plugin API and puts
 * `declared` at the head of its registration list. It also keeps `settings` and `themeInUse` for
 * later steps of starting plugins.
 */
import type { Contributions } from '#main/contributions';
import type { DesktopControl } from '#main/control';
import type { Backends, MainEvents, MainProcessState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import {
  createApplicationHandlers,
  createBrowserHandlers,
  createClipboardHandlers,
  createClipboardHistory,
  createDesktopControlHandlers,
  createNotificationHandlers,
  createPluginSettings,
  createPluginShortcuts,
  createPluginThemes,
  createThemeAssets,
  keepThemeInUse,
  type PluginBrowser,
  type PluginConsent,
  type PluginPanelHost,
  type PluginRuntimeServices,
} from '#main/plugins';
import type { DesktopShell } from '#main/shell';
import type { Shell } from '#platform';
import type { CurrentWorkspace } from './current-workspace.ts';

/** Themes that change more often are shown at this pace: each change draws the whole window anew. */
const THEME_PACE_MS = 100;

export interface PluginDesktopOptions {
  shell: Shell;
  dataDir: string;
  logger: Pick<Logger, 'app'>;
  backends: Backends;
  desktopShell: DesktopShell;
  workspace: Pick<CurrentWorkspace, 'groups' | 'workspacePathFor'>;
  state: MainProcessState;
  events: Pick<MainEvents, 'plugins' | 'appearance'>;
  sendToRenderer: SendToRenderer;
  safeOpenExternal(url: string): Promise<void>;
  contributions: Contributions;
  browser: PluginBrowser;
  desktopControl: DesktopControl;
  consent: PluginConsent;
  panels: PluginPanelHost;
  audit: PluginRuntimeServices['audit'];
}

/**
 * Derived from the function, so a member added to its result appears in this type by itself.
 */
export type PluginDesktop = ReturnType<typeof composePluginDesktop>;

/** Composes the window and the desktop around it, as plugins may use them. */
export function composePluginDesktop(options: PluginDesktopOptions) {
  const { shell, dataDir, state, events, contributions, audit, sendToRenderer } = options;
  const { desktopShell, workspace, backends } = options;

  // Gives undefined while there is no main window, and otherwise the address its page has at the
  // moment of the call.
  const assets = createThemeAssets(() => state.mainWindow?.page.url);
  const settings = createPluginSettings();
  const themes = createPluginThemes({
    contributions,
    assets,
    settings,
    // The host stores the preference first. If that call fails, neither the window nor the page is
    // changed, so they don't show a theme that was not saved.
    async setThemePreference(theme) {
      await backends.host().call('settings.set', { theme });
      desktopShell.applyAppThemePreference(theme);
      sendToRenderer('settingsChanged', { theme });
    },
    audit,
  });
  const themeInUse = keepThemeInUse({ dataDir, contributions, assets, state, events });
  let isToBeTold = false;
  let toldAt = Number.NEGATIVE_INFINITY;
  // Changes to other kinds are ignored, and those that come while an announcement is pending are
  // covered by it.
  contributions.onChange((kinds) => {
    if (isToBeTold || !kinds.includes('themes')) return;
    isToBeTold = true;
    const tell = () => {
      // Cleared before the event goes out, so a theme change made by a listener schedules a new
      // announcement and is not lost.
      isToBeTold = false;
      toldAt = performance.now();
      events.plugins.emit({ reason: 'themes' });
    };
    // The first change waits 0 ms, as `toldAt` starts at minus infinity. After an announcement at
    // 1000, a change at 1030 waits 70 ms and one at 1060 joins it; after that one at 1100, a
    // change at 1250 gives -50, raised to 0.
    setTimeout(tell, Math.max(0, toldAt + THEME_PACE_MS - performance.now()));
  });

  const shortcuts = createPluginShortcuts({
    contributions,
    shortcuts: shell.shortcuts,
    hostBindings: desktopShell.hostGlobalShortcutBindings,
    audit,
    // A refused shortcut is only logged; the plugin's id is kept apart from the rest so that the
    // log entry can be found by plugin.
    onRefused: ({ pluginId, ...data }) =>
      options.logger.app('plugin', 'warn', 'plugin global shortcut refused', { pluginId, data }),
  });
  const clipboardHistory = createClipboardHistory();

  // Where two groups of handlers share a name, the one spread later wins.
  return {
    settings,
    assets,
    themes,
    themeInUse,
    clipboardHistory,
    handlers: {
      ...createApplicationHandlers({
        getLocale: () => state.updaterLocale,
        getAppearance: desktopShell.resolveAppearance,
        panels: options.panels,
        getWorkspace: (pluginId) =>
          workspace.groups.pluginWorkspaceInfo(workspace.workspacePathFor(pluginId)),
        openExternal: options.safeOpenExternal,
      }),
      ...createNotificationHandlers({
        notifications: shell.notifications,
        state,
        toast: (message) => sendToRenderer('toast', { message }),
      }),
      ...createClipboardHandlers({ clipboard: shell.clipboard, history: clipboardHistory }),
      ...createDesktopControlHandlers(options),
      ...createBrowserHandlers(options.browser),
      ...settings.handlers,
      ...themes.handlers,
      ...shortcuts.handlers,
    },
    declared: [themes.registerThemes, shortcuts.registerDeclaredShortcuts],
  };
}
