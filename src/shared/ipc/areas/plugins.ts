import type { PluginInstallProgress, PluginRow } from '#shared/host';

/** What the desktop shows of its plugins. */
export interface PluginRequests {
  pluginList(): { plugins: PluginRecord[] };
  /** Of the plugins that are loaded, as are the views. */
  pluginThemes(): PluginTheme[];
  /** Only those that are active in the current project. */
  pluginViews(): PluginView[];
  /** For the built-in browser, closes one tab's page, or without a tab all of the session. */
  pluginViewClose(request: {
    pluginId: string;
    viewId: string;
    sessionId?: string;
    tabId?: string;
  }): { ok: boolean };
  /** Runs a command of an agent extension in a session. */
  extensionsCommandRun(request: { sessionId: string; name: string; args: string }): unknown;
}

export interface PluginPushes {
  /** `reason` names what has happened: "hostRestart", "locale", "scaffold" … */
  pluginChanged: { reason: string; pluginId?: string };
  /** As host-core tells it, while it installs or updates one. */
  pluginInstallProgress: PluginInstallProgress;
}

export interface PluginRecord extends Omit<PluginRow, 'settings'> {
  /** Its current values, when it is loaded and declares any. */
  settings?: Record<string, unknown>;
}

export interface PluginTheme {
  /** "plugin:<plugin>:<theme>". */
  id: string;
  pluginId: string;
  label: string;
  base: 'light' | 'dark';
  css: string;
}

export interface PluginView {
  pluginId: string;
  viewId: string;
  /** "<plugin>/<view>". */
  ref: string;
  title: string;
  pluginName: string;
  icon?: string;
  order: number;
}
