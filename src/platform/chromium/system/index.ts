import { join } from 'node:path';
import type { DialogLook, PageRequests, Point, Shell, Windows } from '#platform';
import { createInstanceLock, type InstanceLock } from '../../support/instance-lock.ts';
import { connectDesktopBus, type DesktopBus } from './bus.ts';
import { createClipboard } from './clipboard.ts';
import { createCrashReporter, type SystemCrashReporter } from './crash-reporter.ts';
import { createDialogs } from './dialogs/index.ts';
import { createImages } from './images.ts';
import { createKeyStore } from './key-store.ts';
import { createMenus, type SystemMenus } from './menus.ts';
import { createMicrophone } from './microphone.ts';
import { createNotifications, type Notifier } from './notifications.ts';
import { createPanels } from './panels/index.ts';
import { createPowerBlockers } from './power.ts';
import { endPrograms } from './programs.ts';
import { createShortcuts } from './shortcuts.ts';
import { createSystemShell } from './system-shell.ts';
import { createTrays } from './tray/index.ts';
import { createUtilityProcesses } from './utility-processes.ts';
import { connectDisplay, type XDisplayLink } from './x11/display.ts';

export type { InstanceLock } from '../../support/instance-lock.ts';

export interface SystemPorts {
  /** For the questions, file pickers and menus that the layer draws by itself. */
  windows: Pick<Windows, 'create'>;
  requests: PageRequests;
  /** The name that the system shows beside a question or a notification. Read at each use. */
  applicationName(): string;
  /** Nothing of the user's desktop is touched: no dialogs, tray, notifications or shortcuts. */
  isHeadless: boolean;
  /** The folder of the bundled programs. */
  applicationPath: string;
  /** Pixels of the screen for one of the application's. */
  scaleFactor(): number;
  /** Shows notifications for a page of the application, if one is open. */
  getNotifier(): Notifier | undefined;
  /** macOS: the user logs out, or shuts down, and programs are about to be told to quit. */
  userLeaves(): void;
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
  /** The pointer's place; nothing where the system does not tell. */
  cursor(): Point | undefined;
  /** X server: gives a window the keyboard before a press on the frame around it arrives there. */
  focusOnPress(frame: number, window: number): void;
  /**
   * Connects to the desktop, so that the facilities can answer at once what they have. The
   * application is not ready before it settled. It never fails.
   */
  prepare(): Promise<void>;
  /** Ends what the facilities started: the tray, the blockers, the shortcuts, the lock. */
  dispose(): Promise<void>;
}

export function createSystem({
  windows,
  requests,
  applicationPath,
  applicationName,
  isHeadless,
  scaleFactor,
  getNotifier,
  userLeaves,
}: SystemPorts): System {
  let bus: DesktopBus | undefined;
  let display: XDisplayLink | undefined;
  let look: DialogLook = {};
  const getBus = () => bus;
  const getDisplay = () => display;

  const lock = createInstanceLock();
  const processes = createUtilityProcesses();
  const microphone = createMicrophone(join(applicationPath, 'main', 'microphone-thread.mjs'));
  const trays = createTrays({ applicationName, isHeadless, userLeaves });
  const power = createPowerBlockers({ applicationName, getBus });
  const shortcuts = createShortcuts({ getDisplay, isHeadless });
  const showPanel = createPanels({
    windows,
    requests,
    script: join(applicationPath, 'bridge', 'panel.js'),
    theme: join(applicationPath, 'bridge', 'panel.css'),
    look: () => look,
  });
  const cursor = () => {
    const place = shortcuts.cursor();
    // macOS counts in the application's pixels already.
    const scale = process.platform === 'darwin' ? 1 : scaleFactor();
    return place && { x: Math.round(place.x / scale), y: Math.round(place.y / scale) };
  };

  return {
    lock,
    processes,
    microphone,
    trays,
    power,
    shortcuts,
    cursor,
    focusOnPress: (frame, window) =>
      void display?.ask('focusOnPress', frame, window).catch(() => {}),
    images: createImages(),
    keyStore: createKeyStore(),
    crashReporter: createCrashReporter(),
    clipboard: createClipboard({ getDisplay, isHeadless }),
    notifications: createNotifications({ applicationName, getBus, getNotifier, isHeadless }),
    system: createSystemShell(getBus),
    dialogs: {
      ...createDialogs({ showPanel, applicationName, hasSystemDialogs: !isHeadless }),
      setLook(given) {
        look = given;
      },
    },
    menus: createMenus({ showPanel, applicationName, cursor }),
    async prepare() {
      if (isHeadless) return;
      [bus, display] = await Promise.all([
        connectDesktopBus(),
        connectDisplay(),
        microphone.prepare(),
        shortcuts.prepare(),
      ]);
      if (bus) await trays.prepare(bus).catch(() => {});
    },
    async dispose() {
      endPrograms();
      trays.dispose();
      power.dispose();
      shortcuts.dispose();
      processes.dispose();
      lock.dispose();
      await display?.close();
      bus?.close();
    },
  };
}
