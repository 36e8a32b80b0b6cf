import type { CrashReporter, Event, KeyPress, MenuItem, Menus, Point, Shell } from '#platform';
import { Unavailable } from '#platform';
import type { OpenPanel } from './panel.ts';

export type { OpenPanel, Panel, PanelOptions } from './panel.ts';

/** What the facilities of the system need from the part of the layer that opens windows. */
export interface SystemPorts {
  openPanel: OpenPanel;
  /** The name that the system shows beside a question or a notification. Read at each use. */
  applicationName(): string;
}

/** One process of the application for each user-data folder. */
export interface InstanceLock {
  /** False when another process holds the folder; that one is told these arguments. */
  request(userDataFolder: string, argv: string[]): boolean;
  readonly onSecondStart: Event<{ argv: string[] }>;
  /** Settles once the holder was told, or could not be. Wait for it before ending the process. */
  readonly told: Promise<void>;
}

/** The menus, and what a window needs to make their key combinations work. */
export interface SystemMenus extends Menus {
  /** The item of the application menu whose accelerator these keys are. */
  itemFor(keys: KeyPress): Exclude<MenuItem, { type: 'separator' }> | undefined;
}

export interface SystemCrashReporter extends CrashReporter {
  /** How the browser has to be started to leave its dumps in that folder; nothing until `start`. */
  browserOptions(folder: string): { args: string[]; env: Record<string, string> };
}

/** The facilities of the desktop that need no page of the application. */
export interface System
  extends Pick<
    Shell,
    | 'clipboard'
    | 'dialogs'
    | 'images'
    | 'keyStore'
    | 'microphone'
    | 'notifications'
    | 'power'
    | 'processes'
    | 'shortcuts'
    | 'system'
    | 'trays'
  > {
  readonly lock: InstanceLock;
  readonly menus: SystemMenus;
  readonly crashReporter: SystemCrashReporter;
  /** Where the pointer is; nothing where the system does not tell. */
  cursor(): Point | undefined;
  /** False when the system shows no count on the application's icon. */
  setBadgeCount(count: number): boolean;
  /**
   * Connects to the desktop, so that the facilities can answer at once what they have. The
   * application is not ready before it settled. It never fails.
   */
  prepare(): Promise<void>;
  /** Ends what the facilities started: the tray, the blockers, the shortcuts, the lock. */
  dispose(): Promise<void>;
}

export function createSystem(_ports: SystemPorts): System {
  throw new Unavailable('the desktop');
}
