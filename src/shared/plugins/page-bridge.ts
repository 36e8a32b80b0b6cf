/** The names that a plugin's page and the main process share. */

/** Channels of the bridge. */
export const PLUGIN_PAGE_CHANNELS = {
  /** Calls the application or the plugin's own code, and waits. */
  invoke: 'wexa-plugin-panel-invoke',
  /** Carries calls of pages that do not care for the answer. */
  send: 'wexa-plugin-panel-bridge',
  /** The paths of files that were dropped onto the page. */
  drop: 'wexa-plugin-panel-drop',
  windowControl: 'wexa-plugin-panel-window-control',
  windowState: 'wexa-plugin-panel-window-state',
} as const;

/** How an event of the application reaches pages. */
export const pluginPageEvent = (event: string) => `wexa-plugin-panel-event:${event}`;

/** Arguments that reach a page before its first script. A value follows those that end in "=". */
export const PLUGIN_PAGE_ARGUMENTS = {
  /** URI-encoded. */
  locale: '--wexa-plugin-panel-locale=',
  theme: '--wexa-plugin-panel-theme=',
  widget: '--wexa-plugin-panel-widget=1',
  view: '--wexa-plugin-panel-embedded=1',
  development: '--wexa-plugin-panel-development=1',
} as const;

const PLUGIN_PANEL_WINDOW_CONTROL_ACTIONS = [
  'getState',
  'minimize',
  'toggleMaximize',
  'contextMenu',
  'close',
] as const;
/** An action of a page on its own window. */
export type PluginPanelWindowControlAction = (typeof PLUGIN_PANEL_WINDOW_CONTROL_ACTIONS)[number];

export const isPluginPanelWindowControlAction = (
  value: unknown,
): value is PluginPanelWindowControlAction =>
  PLUGIN_PANEL_WINDOW_CONTROL_ACTIONS.some((action) => action === value);

/** A view learns what it is to show by this parameter of its address, or later by this event. */
export const PLUGIN_VIEW_LOCATION_PARAM = 'wexaViewOpen';
export const PLUGIN_VIEW_LOCATION_EVENT = 'view:open';
