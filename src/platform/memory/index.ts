/*
 * Puts the whole `Shell` together from parts that live in memory. `createMemoryShell` makes the
 * displays, the session and the request table first, gives them to the windows, and hands out the
 * same objects beside them. The application object hears from the windows when the last one has
 * closed, and closes them itself when it quits. Ending the process is left to the `endProcess`
 * callback, which does nothing by default, so quitting then just records an exit code. Facilities
 * that have no version in memory come from `unavailable`.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import type { Application, FolderName } from '../contract/application.ts';
import type { Refusable } from '../contract/events.ts';
import type { Display, Displays, Point } from '../contract/geometry.ts';
import type { Shell } from '../contract/index.ts';
import type { SchemeRequest, SchemeResponse } from '../contract/schemes.ts';
import { ChosenTheme } from '../support/chosen-theme.ts';
import { matchingDisplay, nearestDisplay } from '../support/displays.ts';
import { Emitter, emitRefusable } from '../support/emitter.ts';
import { RequestTable } from '../support/page-requests.ts';
import { createPlainSession } from '../support/plain-session.ts';
import { unavailable } from '../support/unavailable-facility.ts';
import {
  MemoryDialogs,
  MemoryImages,
  MemoryMenus,
  MemoryNotifications,
  MemoryPower,
  MemoryShortcuts,
  MemorySystem,
  MemoryTrays,
} from './desktop.ts';
import { MemoryWindows } from './windows.ts';

export { labelsOf, type MemoryTray } from './desktop.ts';
export type { MemoryPage } from './page.ts';
export type { MemoryWindow } from './windows.ts';

/**
 * Serves as both bounds and work area, so no taskbar or menu bar takes any room from the windows.
 */
const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };

class MemoryDisplays implements Displays {
  readonly #change = new Emitter();
  readonly onChange = this.#change.event;
  all: Display[] = [{ id: '1', bounds: SCREEN, workArea: SCREEN, scaleFactor: 1 }];
  /**
   * What `cursor` answers; a test moves the pointer by setting it.
   */
  pointer: Point = { x: 0, y: 0 };

  /**
   * The display nearest to the origin counts as primary. It is worked out on each read, so it
   * follows `change`.
   */
  get primary(): Display {
    return nearestDisplay(this.all, { x: 0, y: 0 });
  }
  whenKnown = () => Promise.resolve();
  matching = (bounds: Parameters<Displays['matching']>[0]) => matchingDisplay(this.all, bounds);
  nearest = (point: Point) => nearestDisplay(this.all, point);
  cursor = () => this.pointer;

  /** Displays come, go or change. */
  change(all: Display[]): void {
    // Replaced before the event, so listeners that ask for `primary` or `nearest` get answers from
    // the new list.
    this.all = all;
    this.#change.emit();
  }
}

class MemoryApplication implements Application {
  readonly #folders = new Map<FolderName, string>();
  readonly #switches: readonly string[];
  readonly #quitRequested = new Emitter<Refusable>();
  readonly #allWindowsClosed = new Emitter();
  /**
   * True only while `quit` closes the windows.
   */
  #isQuitting = false;
  readonly #windows: MemoryWindows;

  readonly secondStart = new Emitter<{ argv: string[] }>();
  readonly activate = new Emitter();
  readonly becomeActive = new Emitter();
  readonly sessionEnd = new Emitter();
  readonly onQuitRequested = this.#quitRequested.event;
  readonly onSecondStart = this.secondStart.event;
  readonly onActivate = this.activate.event;
  readonly onBecomeActive = this.becomeActive.event;
  readonly onSessionEnd = this.sessionEnd.event;
  readonly onAllWindowsClosed = this.#allWindowsClosed.event;
  readonly isPackaged = false;
  readonly applicationPath = process.cwd();
  readonly resourcesPath = join(process.cwd(), 'resources');
  readonly executablePath = process.execPath;
  readonly scriptRuntime = { command: process.execPath, args: [], env: {} };
  locale = 'en-US';
  isReady = false;
  name = '';
  badgeCount = 0;
  /** The process's exit code; nothing while it runs. */
  exitCode: number | undefined;
  /** Whether this process is the first one. */
  isFirst = true;

  readonly #endProcess: (code: number) => void;

  constructor(
    windows: MemoryWindows,
    switches: readonly string[],
    endProcess: (code: number) => void,
  ) {
    this.#endProcess = endProcess;
    this.#windows = windows;
    this.#switches = switches;
    windows.onAllClosed(() => {
      // Windows that go because of `quit` must not be reported as if the user had closed them all:
      // a listener might answer by quitting or by opening a new window in the middle of it.
      if (!this.#isQuitting) this.#allWindowsClosed.emit();
    });
  }

  setName(name: string): void {
    this.name = name;
  }
  folder(name: FolderName): string {
    // The default is a path under the system's temporary folder. It is only put together here; no
    // folder is created.
    return this.#folders.get(name) ?? join(tmpdir(), 'memory-shell', name);
  }
  setFolder(name: FolderName, path: string): void {
    this.#folders.set(name, path);
  }
  hasSwitch(name: string): boolean {
    // Knows just the switches given at construction, since `appendSwitch` adds nothing to them.
    return this.#switches.includes(name);
  }
  appendSwitch(): void {}
  setUserModelId(): void {}
  readonly isOtherTold = Promise.resolve(true);

  requestSingleInstanceLock(): boolean {
    return this.isFirst;
  }
  async whenReady(): Promise<void> {
    this.isReady = true;
  }
  quit(): void {
    // The work waits for a microtask, so `quit` returns before a listener is asked or a window
    // closes.
    queueMicrotask(() => {
      // Stops when the process has already ended or a listener refuses; in both cases no window
      // has been touched.
      if (this.exitCode !== undefined || !emitRefusable(this.#quitRequested, {})) return;
      this.#isQuitting = true;
      // `all` is replaced by a new array when a window goes, not altered, so the loop walks the
      // list it began with and skips none.
      for (const window of this.#windows.all) window.close();
      this.#isQuitting = false;
      // A window may stay open when asked to close. One that does is enough to keep the process
      // running, and a later `quit` starts again from the beginning.
      if (this.#windows.all.length === 0) this.exit();
    });
  }
  /**
   * Without an argument the code is that of the Node process running the tests, or 0 if none is
   * set there.
   */
  exit(code = Number(process.exitCode ?? 0)): void {
    // The first code wins: a second call neither changes it nor calls `endProcess` again. As the
    // code is stored before the callback runs, an `exit` from inside the callback also returns
    // here.
    if (this.exitCode !== undefined) return;
    this.exitCode = code;
    this.#endProcess(code);
  }
  relaunch(): void {}
  setAboutPanel(): void {}
  setBadgeCount(count: number): boolean {
    this.badgeCount = count;
    return true;
  }
}

/**
 * The desktop without a desktop, for unit tests. What a test can do beyond the contract, as the
 * user, the system or a page, stands in the classes of its parts.
 */
export function createMemoryShell({
  switches = [],
  endProcess = () => {},
}: {
  switches?: string[];
  endProcess?(code: number): void;
} = {}) {
  const requests = new RequestTable();
  const displays = new MemoryDisplays();
  const theme = new ChosenTheme();
  const session = createPlainSession();
  const system = new MemorySystem();
  const schemes = new Map<string, (request: SchemeRequest) => unknown>();
  // Shares its collaborators with the shell returned below, so displays changed through the shell
  // decide where the next window is centred.
  const windows = new MemoryWindows({
    displays,
    session,
    requests,
    // What pages open outside lands in the same list as what the application opens itself, in the
    // order of the calls.
    openExternal: (address) => system.opened.push(address),
  });
  return {
    application: new MemoryApplication(windows, switches, endProcess),
    windows,
    requests,
    sessions: { default: session, of: () => session },
    schemes: {
      register() {},
      handle(
        scheme: string,
        handler: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>,
      ) {
        // A later handler for the same scheme takes the place of the earlier one.
        schemes.set(scheme, handler);
      },
    },
    displays,
    theme,
    menus: new MemoryMenus(),
    trays: new MemoryTrays(),
    images: new MemoryImages(),
    dialogs: new MemoryDialogs(),
    notifications: new MemoryNotifications(),
    clipboard: unavailable<Shell['clipboard']>('the clipboard'),
    system,
    shortcuts: new MemoryShortcuts(),
    power: new MemoryPower(),
    keyStore: unavailable<Shell['keyStore']>('the key store'),
    microphone: unavailable<Shell['microphone']>('the microphone'),
    crashReporter: unavailable<Shell['crashReporter']>('the crash reporter'),
    processes: unavailable<Shell['processes']>('a utility process'),
    async dispose() {
      for (const window of windows.all) window.destroy();
    },
  } satisfies Shell;
}
