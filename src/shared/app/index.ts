/** The application's name and version, and the closed lists of a page's requests to its window. */

export const APP_NAME = 'Tessary';
export const APP_VERSION = '0.25.2';
export const APP_ID = 'com.tessary.desktop';

/** Of the window that finds and opens plugins, and of its page, which the system shows. */
export const PLUGIN_LAUNCHER_TITLE = `${APP_NAME} Plugin Launcher`;

/** Version of the contract between the main process, its children and the page. */
export const PROTOCOL_VERSION = 11;

/** The page learns the application's language from this argument of its window. */
export const LOCALE_ARGUMENT_PREFIX = '--wexa-desktop-locale=';

/** And from this one where the service is that it works with. */
export const SERVICE_ARGUMENT_PREFIX = '--wexa-desktop-service=';

export const APP_MENU_COMMANDS = [
  'newTask',
  'openProject',
  'openSettings',
  'openSearch',
  'openCommandPalette',
  'toggleSidebar',
  'openHelp',
  'openLogs',
  'checkForUpdates',
] as const;
export type AppMenuCommand = (typeof APP_MENU_COMMANDS)[number];

export const NATIVE_MENU_ACTIONS = [
  'undo',
  'redo',
  'cut',
  'copy',
  'paste',
  'selectAll',
  'reload',
  'zoomIn',
  'zoomOut',
  'resetZoom',
  'toggleFullScreen',
  'minimize',
  'toggleMaximize',
  'close',
  'restoreMainWindow',
  'toggleMainWindow',
] as const;
export type NativeMenuAction = (typeof NATIVE_MENU_ACTIONS)[number];

export const WINDOW_CONTROL_ACTIONS = ['getState', 'minimize', 'toggleMaximize', 'close'] as const;
export type WindowControlAction = (typeof WINDOW_CONTROL_ACTIONS)[number];

/** macOS: where the three buttons of the main window sit, and how wide they are together. */
export const MAC_TRAFFIC_LIGHT_POSITION = { x: 16, y: 16 };
export const MAC_TRAFFIC_LIGHT_CLUSTER_WIDTH_DIP = 60;
