import type {
  Application,
  CrashReporter,
  GlobalShortcuts,
  KeyStore,
  MicrophoneAccess,
  PowerBlockers,
} from './application.ts';
import type { Clipboard, Dialogs, Notifications, SystemShell, Theme } from './desktop.ts';
import type { Displays } from './geometry.ts';
import type { Images } from './images.ts';
import type { Menus, Trays } from './menus.ts';
import type { PageRequests } from './pages.ts';
import type { UtilityProcesses } from './processes.ts';
import type { UrlSchemes } from './schemes.ts';
import type { BrowserSessions } from './sessions.ts';
import type { Windows } from './windows.ts';

export { Emitter } from '../support/emitter.ts';
export type * from './application.ts';
export type * from './desktop.ts';
export type * from './dialog-look.ts';
export type * from './events.ts';
export type * from './file-dialog-texts.ts';
export type * from './geometry.ts';
export type * from './images.ts';
export type * from './menus.ts';
export type * from './pages.ts';
export type * from './processes.ts';
export type * from './schemes.ts';
export type * from './sessions.ts';
export { Unavailable } from './unavailable.ts';
export type * from './windows.ts';

/**
 * The desktop as the application sees it. Hand each runtime only the facilities that it uses. What
 * the system lacks throws `Unavailable`, or says so where the facility has an answer for that.
 */
export interface Shell {
  readonly application: Application;
  readonly windows: Windows;
  readonly requests: PageRequests;
  readonly sessions: BrowserSessions;
  readonly schemes: UrlSchemes;
  readonly displays: Displays;
  readonly theme: Theme;
  readonly menus: Menus;
  readonly trays: Trays;
  readonly images: Images;
  readonly dialogs: Dialogs;
  readonly notifications: Notifications;
  readonly clipboard: Clipboard;
  readonly system: SystemShell;
  readonly shortcuts: GlobalShortcuts;
  readonly power: PowerBlockers;
  readonly keyStore: KeyStore;
  readonly microphone: MicrophoneAccess;
  readonly crashReporter: CrashReporter;
  readonly processes: UtilityProcesses;
  /** Ends all that the layer started. Call it last. */
  dispose(): Promise<void>;
}
